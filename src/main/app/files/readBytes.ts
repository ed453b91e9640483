/*
 * Reads a stretch of a file into a buffer, from an open handle or from the start of a path.
 */
import { type FileHandle, open } from "node:fs/promises";

/** `length` bytes from `start` on; fewer only where the file ends. */
export async function readBytes(file: FileHandle, start: number, length: number): Promise<Buffer> {
  // This memory isn't zeroed, so only the filled part may be returned.
  const buffer = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    // One read may give fewer bytes than asked for.
    const { bytesRead } = await file.read(buffer, filled, length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

export async function readFirstBytes(path: string, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    return await readBytes(file, 0, length);
  } finally {
    await file.close();
  }
}
