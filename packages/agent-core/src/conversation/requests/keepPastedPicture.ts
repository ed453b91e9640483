import { copyFileSync, mkdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { PASTED_PICTURES, systemErrorCode } from "@korvane/files";

/**
 * Gives the path of a copy in `folder`: where pasted pictures lie, the system removes them, at the latest when the computer
 * starts anew. Any other file stays where it is.
 */
export function keepPastedPicture(path: string, folder: string): string {
  if (basename(dirname(path)) !== PASTED_PICTURES) return path;
  const kept = join(folder, basename(path));
  try {
    mkdirSync(folder, { recursive: true });
    copyFileSync(path, kept);
    return kept;
  } catch (error) {
    // It is gone already, which whoever reads it tells.
    if (systemErrorCode(error) === "ENOENT") return path;
    throw error;
  }
}
