import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

/** In bytes. A file that is linked several times counts once, a folder that can't be measured as nothing. */
export async function getDirSize(folder: string, countedInodes = new Set<bigint>()): Promise<number> {
  async function sizeOfFile(path: string): Promise<number> {
    // File numbers on Windows don't fit into a double.
    const { ino, size } = await stat(path, { bigint: true });
    if (countedInodes.has(ino)) return 0;
    countedInodes.add(ino);
    return Number(size);
  }

  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const sizes = await Promise.all(
      entries.map((entry) => {
        const path = join(folder, entry.name);
        return entry.isDirectory() ? getDirSize(path, countedInodes) : sizeOfFile(path);
      }),
    );
    return sizes.reduce((sum, size) => sum + size, 0);
  } catch {
    return 0;
  }
}
