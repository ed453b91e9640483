import { cp, lstat, mkdir, open, readdir, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { flushFolder, removeFolder, retryTransientFileOp, systemErrorCode } from "@korvane/files";

/** Moves a file or folder whole. After a crash it lies at one of the places, or whole at both. */
export async function moveRoot(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true, mode: 0o700 });
  try {
    await retryTransientFileOp(() => rename(from, to));
  } catch (error) {
    // A folder of the profile may be a link to another disk.
    if (systemErrorCode(error) !== "EXDEV") throw error;
    await moveToOtherDisk(from, to);
  }
  // Not every file system keeps the order of renames in different folders, and the journal is about to rely on this one.
  await flushFolder(dirname(to));
  await flushFolder(dirname(from));
}

/** Where a copy grows until it is whole, and an original lies while it is deleted. */
export const unfinishedMovePath = (path: string) => `${path}.moving`;

async function moveToOtherDisk(from: string, to: string): Promise<void> {
  const [copy, original] = [unfinishedMovePath(to), unfinishedMovePath(from)];
  for (const left of [copy, original]) await removeFolder(left);
  try {
    await cp(from, copy, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true, filter: isData });
    await flushTree(copy);
    await rename(copy, to);
  } catch (error) {
    // It may be what has filled the disk, and the way back needs room there.
    await removeFolder(copy).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(to));
  await rename(from, original);
  await removeFolder(original);
}

/** Sockets and the like can't be copied. */
async function isData(path: string): Promise<boolean> {
  const found = await lstat(path);
  return found.isFile() || found.isDirectory() || found.isSymbolicLink();
}

async function flushTree(path: string): Promise<void> {
  const found = await lstat(path);
  if (found.isDirectory()) {
    for (const name of await readdir(path)) await flushTree(join(path, name));
    await flushFolder(path);
  } else if (found.isFile()) {
    const file = await open(path, "r");
    await file.sync().finally(() => file.close());
  }
}
