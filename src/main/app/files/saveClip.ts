import { lstatSync, mkdirSync, mkdtempSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { userInfo } from "node:os";
import { join } from "node:path";
import { systemErrorCode } from "@korvane/files";

interface Clip {
  /** The system's folder for temporary files. */
  tempDir: string;
  folder: string;
  bytes: Uint8Array;
  ending: string;
}

/** Gives pasted bytes a file, named after the first free millisecond from now and then `ending`. */
export async function saveClip({ tempDir, folder, bytes, ending }: Clip, now: number): Promise<string> {
  const parent = join(makeOwnFolder(tempDir), folder);
  await mkdir(parent, { recursive: true });
  for (let time = now; ; time++) {
    const path = join(parent, `clip-${time}${ending}`);
    try {
      await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
      return path;
    } catch (error) {
      if (systemErrorCode(error) !== "EEXIST") throw error;
    }
  }
}

/** All users share the temporary folder, and any of them may have taken our name there. */
function makeOwnFolder(tempDir: string): string {
  const { uid } = userInfo();
  const path = join(tempDir, `korvane-${uid}`);
  try {
    mkdirSync(path, { mode: 0o700 });
    return path;
  } catch (error) {
    if (systemErrorCode(error) !== "EEXIST") throw error;
  }
  const found = lstatSync(path);
  // Windows numbers no users, and gives each a temporary folder of their own.
  const isOurs = uid < 0 || found.uid === uid;
  return found.isDirectory() && isOurs ? path : mkdtempSync(`${path}-`);
}
