import { readFileSync } from "node:fs";

/** The text of a one-line file; nothing when it is empty, missing or unreadable. */
export function readMarker(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8").trim() || undefined;
  } catch {
    return undefined;
  }
}
