import { statfsSync } from "node:fs";

/** What this user may still write to the disk that holds the folder. */
export function freeBytes(folder: string): bigint {
  const { bavail, bsize } = statfsSync(folder, { bigint: true });
  return bavail * bsize;
}
