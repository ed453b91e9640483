import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { systemErrorCode } from "@korvane/files";

/** Gives pasted bytes a file, named after the first free millisecond from now and then `ending`. */
export async function saveClip(folder: string, bytes: Uint8Array, ending: string, now: number): Promise<string> {
  await mkdir(folder, { recursive: true });
  for (let time = now; ; time++) {
    const path = join(folder, `clip-${time}${ending}`);
    try {
      await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
      return path;
    } catch (error) {
      if (systemErrorCode(error) !== "EEXIST") throw error;
    }
  }
}
