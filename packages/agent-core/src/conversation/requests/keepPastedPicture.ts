import { copyFileSync, mkdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { PASTED_IN_BROWSER, PASTED_PICTURES } from "@korvane/files";

/**
 * Gives the path of a copy in `folder`: where pasted pictures lie, the system removes them, at the latest when the computer
 * starts anew. Any other file stays where it is, and so does one that can't be copied.
 */
export function keepPastedPicture(path: string, folder: string): string {
  if (![PASTED_PICTURES, PASTED_IN_BROWSER].includes(basename(dirname(path)))) return path;
  const kept = join(folder, basename(path));
  try {
    mkdirSync(folder, { recursive: true });
    copyFileSync(path, kept);
    return kept;
  } catch {
    return path;
  }
}
