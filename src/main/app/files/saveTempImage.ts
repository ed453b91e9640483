import { mkdir, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { systemErrorCode } from "@korvane/files";

/** Gives a pasted image a file, named after the first free millisecond from now. */
export async function saveTempImage(
  tempDir: string,
  bytes: Uint8Array,
  fileName: string,
  now: number,
): Promise<string> {
  const folder = join(tempDir, "korvane-screenshots");
  await mkdir(folder, { recursive: true });
  for (let time = now; ; time++) {
    const path = join(folder, `clip-${time}${extname(fileName) || ".png"}`);
    try {
      await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
      return path;
    } catch (error) {
      if (systemErrorCode(error) !== "EEXIST") throw error;
    }
  }
}
