/*
 * Checks conversion, resizing and refusal of cut files on an image of two pixels, one opaque blue
 * and one fully transparent.
 */
import { expect, test } from "vitest";
import { Bitmap } from "./Bitmap.ts";

/**
 * Blue comes first in BGRA.
 */
const BLUE = [255, 0, 0, 255];
const CLEAR = [0, 0, 0, 0];
const image = Bitmap.fromBgra(new Uint8Array([...BLUE, ...CLEAR]), 2, 1);

test("pixels keep their colours through a PNG", () => {
  expect([...Bitmap.fromPng(Buffer.from(image.toPng())).toBitmap()]).toEqual([...BLUE, ...CLEAR]);
});

test("shrinking blends opacity without darkening the colour; growing repeats pixels", () => {
  // Opacity is (255 + 0) / 2 = 127.5, rounded to 128. The clear pixel has no weight in the colour.
  expect([...image.resize(1, 1).toBitmap()]).toEqual([255, 0, 0, 128]);
  expect([...image.resize(4, 1).toBitmap()]).toEqual([...BLUE, ...BLUE, ...CLEAR, ...CLEAR]);
});

test("a PNG that was cut short is refused at once, and a whole one is handed on as it came", () => {
  const png = Buffer.from(image.toPng());
  expect(() => Bitmap.fromPng(png.subarray(0, -1))).toThrow(TypeError);
  expect(Bitmap.fromPng(png)).toMatchObject({ width: 2, height: 1 });
  // The very same buffer, not an equal one.
  expect(Bitmap.fromPng(png).toPng()).toBe(png);
});
