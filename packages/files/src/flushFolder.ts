import { closeSync, fsyncSync, openSync } from "node:fs";
import { open } from "node:fs/promises";
import { systemErrorCode } from "./fileErrors.ts";

/** Makes sure that what was created, renamed or deleted in the folder stays so after a power cut. */
export async function flushFolder(path: string): Promise<void> {
  // Windows opens no folders as files. Its file system journals their changes by itself.
  if (process.platform === "win32") return;
  const folder = await open(path, "r");
  try {
    await folder.sync();
  } catch (error) {
    // Some network file systems can't flush a folder.
    if (!["EINVAL", "ENOTSUP"].includes(systemErrorCode(error) ?? "")) throw error;
  } finally {
    await folder.close();
  }
}

/** Makes sure that a copied file's content is on the disk, before something relies on the copy. */
export function flushFile(path: string): void {
  const file = openSync(path, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
