import { extname, join } from "node:path";
import { saveClip } from "./saveClip.ts";

export function saveTempImage(tempDir: string, bytes: Uint8Array, fileName: string, now: number): Promise<string> {
  return saveClip(join(tempDir, "korvane-screenshots"), bytes, extname(fileName) || ".png", now);
}
