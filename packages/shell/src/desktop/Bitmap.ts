/*
 * Holds an image either as RGBA bytes or as the PNG file it came in, and gives it out as BGRA, as
 * PNG or in another size. Of a PNG only the ends and the size are read at first; the pixels are
 * decoded once, when a conversion or resize needs them. Resizing makes a new image and leaves this
 * one as it was.
 */
import { PNG } from "pngjs";
import type { ShellImage } from "../api/images.ts";

const CHANNELS = 4;
const ALPHA = 3;

const SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
const LAST_CHUNK = Buffer.from("0000000049454e44ae426082", "hex");
/**
 * A PNG's header chunk comes first: 8 bytes of signature, 4 of length and 4 of type precede the
 * width, and the height follows it.
 */
const WIDTH_AT = 16;
const HEIGHT_AT = 20;

/** An image as pixels in memory: red, green, blue, alpha. One that came as a PNG is unpacked when they are first asked for. */
export class Bitmap implements ShellImage {
  #rgba: Uint8Array | undefined;

  private constructor(
    private readonly given: { rgba: Uint8Array } | { png: Buffer },
    readonly width: number,
    readonly height: number,
  ) {}

  static empty(): Bitmap {
    return new Bitmap({ rgba: new Uint8Array() }, 0, 0);
  }

  /** Throws when the file is none, or was cut short. */
  static fromPng(png: Buffer): Bitmap {
    // Only the two ends are compared. Damage between them shows when the pixels are decoded.
    const isWhole = png.indexOf(SIGNATURE) === 0 && png.subarray(-LAST_CHUNK.length).equals(LAST_CHUNK);
    if (!isWhole) throw new TypeError("This is no complete PNG file.");
    return new Bitmap({ png }, png.readUInt32BE(WIDTH_AT), png.readUInt32BE(HEIGHT_AT));
  }

  static fromBgra(bgra: Uint8Array, width: number, height: number): Bitmap {
    if (bgra.length !== width * height * CHANNELS) {
      throw new RangeError(`${bgra.length} bytes are not the pixels of a ${width} × ${height} image.`);
    }
    return new Bitmap({ rgba: swapRedAndBlue(bgra) }, width, height);
  }

  isEmpty(): boolean {
    return this.width * this.height === 0;
  }

  resize(width: number, height: number): Bitmap {
    // Sizes are checked before rounding, so 0.6 gives an empty image, not one pixel.
    if (this.isEmpty() || width < 1 || height < 1) return Bitmap.empty();
    const [columns, rows] = [Math.round(width), Math.round(height)];
    const resized = new Uint8Array(columns * rows * CHANNELS);
    // How many old pixels a new one spans: 2 when two columns become one, 0.5 when they become
    // four.
    const [scaleX, scaleY] = [this.width / columns, this.height / rows];
    for (let y = 0; y < rows; y++) {
      for (let x = 0; x < columns; x++) {
        resized.set(this.#average(x * scaleX, y * scaleY, scaleX, scaleY), (y * columns + x) * CHANNELS);
      }
    }
    return new Bitmap({ rgba: resized }, columns, rows);
  }

  toBitmap(): Uint8Array {
    return swapRedAndBlue(this.rgba);
  }

  toPng(): Uint8Array {
    if (this.isEmpty()) return new Uint8Array();
    // Handed on without decoding, so callers share this buffer.
    if ("png" in this.given) return this.given.png;
    const png = new PNG({ width: this.width, height: this.height });
    png.data.set(this.rgba);
    return PNG.sync.write(png);
  }

  addScale(): void {
    // Trays here scale the one image themselves.
  }

  markTemplate(): void {
    // Only macOS tints images.
  }

  private get rgba(): Uint8Array {
    this.#rgba ??= "png" in this.given ? PNG.sync.read(this.given.png).data : this.given.rgba;
    return this.#rgba;
  }

  /** Colours count by their opacity, or transparent pixels would darken the edges. */
  #average(left: number, top: number, width: number, height: number): number[] {
    const sums = [0, 0, 0];
    let opacity = 0;
    // Starts at the pixel that `top` cuts through, and stops at the image's edge even if a
    // fraction reaches past it.
    for (let y = Math.floor(top); y < Math.min(top + height, this.height); y++) {
      for (let x = Math.floor(left); x < Math.min(left + width, this.width); x++) {
        const at = (y * this.width + x) * CHANNELS;
        const weight = overlap(x, left, width) * overlap(y, top, height) * (this.rgba[at + ALPHA] ?? 0);
        opacity += weight;
        for (const [channel, sum] of sums.entries()) sums[channel] = sum + weight * (this.rgba[at + channel] ?? 0);
      }
    }
    // For an opaque blue and a clear pixel made one, blue is 255 × 255 / 255 = 255 and alpha 255 /
    // 2, rounded to 128. Where all is clear, the colours are 0 instead of a division by zero.
    return [...sums.map((sum) => (opacity ? sum / opacity : 0)), opacity / (width * height)].map(Math.round);
  }
}

function overlap(pixel: number, start: number, length: number): number {
  // The part of a pixel that the span covers: pixel 0 and a span from 0.5 to 1.5 share 0.5.
  return Math.min(pixel + 1, start + length) - Math.max(pixel, start);
}

function swapRedAndBlue(pixels: Uint8Array): Uint8Array {
  // Works on a copy, so the caller's bytes stay untouched. Swapping twice restores them, so it
  // serves both directions.
  const swapped = new Uint8Array(pixels);
  for (let at = 0; at < pixels.length; at += CHANNELS) {
    swapped[at] = pixels[at + 2] ?? 0;
    swapped[at + 2] = pixels[at] ?? 0;
  }
  return swapped;
}
