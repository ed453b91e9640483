import type { Images, ShellImage } from "@korvane/shell";

export interface WindowsBadge {
  /** The tray icon with a red dot. */
  tray: ShellImage;
  /** The count on a red disc, for the taskbar button. */
  overlay: ShellImage;
}

/** Every measure below is given for this size, and scaled for the denser one. */
const SIZE = 32;
const DOT = { x: 28, y: 4, radius: 4 };
const DISC = { x: 16, y: 16, radius: 15 };
const FONT_PIXEL = 2;
const GLYPH_ADVANCE = 4;
const GLYPH_ROWS = 5;

// Blue, green, red, alpha.
const RED = [68, 68, 239, 255];
const WHITE = [255, 255, 255, 255];
const BYTES_PER_PIXEL = 4;

const GLYPHS: Record<string, string> = {
  "0": "111 101 101 101 111",
  "1": "010 110 010 010 111",
  "2": "111 001 111 100 111",
  "3": "111 001 111 001 111",
  "4": "101 101 111 001 001",
  "5": "111 100 111 001 111",
  "6": "111 100 111 101 111",
  "7": "111 001 010 010 010",
  "8": "111 101 111 101 111",
  "9": "111 101 111 001 111",
  "+": "000 010 111 010 000",
};

export function renderWindowsBadge(images: Images, icon: ShellImage, badgeText: string): WindowsBadge {
  if (!/^([1-9]\d?|99\+)$/.test(badgeText)) throw new Error("Invalid Windows badge count");

  function inBothDensities(draw: (size: number) => Uint8Array): ShellImage {
    const drawn = (size: number) => images.fromBitmap(draw(size), size, size);
    const image = drawn(SIZE);
    image.addScale(2, drawn(2 * SIZE).toPng());
    return image;
  }
  return {
    tray: inBothDensities((size) => drawBadgeBitmap(icon.resize(size, size).toBitmap(), size)),
    overlay: inBothDensities((size) => drawBadgeBitmap(new Uint8Array(size * size * BYTES_PER_PIXEL), size, badgeText)),
  };
}

/** Draws into the bitmap: the disc with the text, or without a text the corner dot. */
function drawBadgeBitmap(bitmap: Uint8Array, size: number, text?: string): Uint8Array {
  if (bitmap.length !== size * size * BYTES_PER_PIXEL) throw new Error("Unable to render tray icon");
  const scale = size / SIZE;
  const disc = text ? DISC : DOT;
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      // The middle of the pixel, in the measures above.
      const [right, down] = [(x + 0.5) / scale - disc.x, (y + 0.5) / scale - disc.y];
      const at = (y * size + x) * BYTES_PER_PIXEL;
      if (right ** 2 + down ** 2 <= disc.radius ** 2) bitmap.set(RED, at);
      if (text && isLit(text, right, down)) bitmap.set(WHITE, at);
    }
  }
  return bitmap;
}

/** Whether the text, centred on the disc, covers the point that lies so far from its centre. */
function isLit(text: string, right: number, down: number): boolean {
  const column = Math.floor(right / FONT_PIXEL + (text.length * GLYPH_ADVANCE - 1) / 2);
  const row = Math.floor(down / FONT_PIXEL + GLYPH_ROWS / 2);
  const glyph = GLYPHS[text.charAt(Math.floor(column / GLYPH_ADVANCE))];
  return glyph?.split(" ")[row]?.[column % GLYPH_ADVANCE] === "1";
}
