/*
 * Saves a pasted picture through `saveClip`, taking only the ending from its given name, or ".png"
 * without one.
 */
import { extname } from "node:path";
import { PASTED_PICTURES } from "@korvane/files";
import { saveClip } from "./saveClip.ts";

export function saveTempImage(tempDir: string, bytes: Uint8Array, fileName: string, now: number): Promise<string> {
  return saveClip({ tempDir, folder: PASTED_PICTURES, bytes, ending: extname(fileName) || ".png" }, now);
}
