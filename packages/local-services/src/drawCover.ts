import { createHash } from "node:crypto";
import { encodePalettePng } from "@korvane/files";

const [WIDTH, HEIGHT] = [560, 316];
/** Ground, sheet, light and strong. */
const PALETTES = [
  "f7e6df ffffff ebcfc3 a8543a",
  "e3e9fb ffffff c8d4f6 374bab",
  "e6eae5 ffffff d2d9d0 535954",
  "e0f0e6 ffffff bfdfcb 2f7450",
  "f8efd8 ffffff ecdaa8 94701c",
];

/** Stands in for a template's cover: a small chart as PNG, whose colours and bars come from the id. */
export function drawCover(id: string): Buffer {
  const [colour = 0, ...heights] = createHash("sha256").update(id).digest().subarray(0, 7);
  // Each row begins with the number of its filter.
  const rows = Buffer.alloc((WIDTH + 1) * HEIGHT);
  function fill(x: number, y: number, width: number, height: number, paletteIndex: number): void {
    for (let row = y; row < y + height; row++) {
      const start = row * (WIDTH + 1) + 1 + x;
      rows.fill(paletteIndex, start, start + width);
    }
  }
  fill(110, 56, 340, HEIGHT - 56, 1);
  fill(142, 84, 96, 14, 3);
  fill(142, 108, 150, 8, 2);
  for (const [index, byte] of heights.entries()) {
    const height = 40 + (byte >> 1);
    fill(142 + index * 49, HEIGHT - height, 31, height, byte === Math.max(...heights) ? 3 : 2);
  }
  return encodePalettePng(WIDTH, HEIGHT, `${PALETTES[colour % PALETTES.length]}`.replaceAll(" ", ""), rows);
}
