import { chmodSync, mkdirSync, statSync } from "node:fs";

const OWNER_ONLY = 0o700;

/** Makes the folder, or shuts other users out of the one that is there. Its owner's rights stay as they are. */
export function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: OWNER_ONLY });
  const { mode } = statSync(path);
  if (mode & 0o077) chmodSync(path, mode & OWNER_ONLY);
}
