import { spawnSync } from "node:child_process";
import type { startDisplay } from "@korvane/shell/testing";
import { expect } from "vitest";

type Display = Awaited<ReturnType<typeof startDisplay>>;
interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const SIZE = { width: 1600, height: 1000 };
/** The solid button's colour, and how many pixels of it are a button: drawings on the home page have thinner bars of it. */
const PRIMARY = [0x38, 0x4c, 0xab];
const TOLERANCE = 12;
const MIN_WIDTH = 40;
const MIN_HEIGHT = 20;

/**
 * Clicks the solid button in that part of the screen until something has come of it: all that can be done to a real
 * release. A window that is still being placed may miss a click.
 */
export async function clickPrimaryButton(
  { name, run }: Display,
  area: Area,
  hasHappened: () => boolean,
): Promise<void> {
  function clickUnlessDone(): boolean {
    if (hasHappened()) return true;
    const place = findButton(screen(name), area);
    // The pointer leaves again, since a button under it is darker.
    if (place)
      run("xdotool", "mousemove", `${place.x}`, `${place.y}`, "click", "1", "sleep", "0.3", "mousemove", "0", "0");
    return false;
  }
  await expect.poll(clickUnlessDone, { timeout: 70_000, interval: 3_000 }).toBe(true);
}

function screen(display: string): Buffer {
  const input = ["-f", "x11grab", "-video_size", `${SIZE.width}x${SIZE.height}`, "-i", display];
  const output = ["-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  return spawnSync("ffmpeg", ["-loglevel", "error", ...input, ...output], { maxBuffer: 1e8 }).stdout;
}

function findButton(pixels: Buffer, { left, top, right, bottom }: Area): { x: number; y: number } | undefined {
  for (let y = top; y < bottom; y++) {
    let length = 0;
    for (let x = left; x < right; x++) {
      length = isPrimary(pixels, x, y) ? length + 1 : 0;
      if (length !== MIN_WIDTH) continue;
      // Beside its words it is solid from top to bottom.
      const start = x - MIN_WIDTH + 3;
      // A little below its upper edge.
      if (isPrimary(pixels, start, y + MIN_HEIGHT)) return { x: x - MIN_WIDTH / 2, y: y + 6 };
    }
  }
  return undefined;
}

function isPrimary(pixels: Buffer, x: number, y: number): boolean {
  const index = (y * SIZE.width + x) * 3;
  return PRIMARY.every((value, channel) => Math.abs((pixels[index + channel] ?? 0) - value) <= TOLERANCE);
}
