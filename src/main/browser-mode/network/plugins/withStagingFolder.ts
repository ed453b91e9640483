import { randomUUID } from "node:crypto";
import { mkdirSync, rmdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";

const stagingRoot = (userDataPath: string) => join(userDataPath, "browser-mode", "managed-plugins-staging");

/** While nobody works there. Never fails. */
export function clearStaging(userDataPath: string): Promise<void> {
  return rm(stagingRoot(userDataPath), { recursive: true, force: true }).catch(() => {});
}

/** Lends an empty folder beside the cache. Unless the work moves it away, it is removed with all that it holds. */
export async function withStagingFolder(
  { userDataPath, launchId }: { userDataPath: string; launchId: string },
  work: (folder: string) => Promise<void>,
): Promise<void> {
  const launchName = /^[\w-]{1,128}$/.test(launchId) ? launchId : randomUUID();
  const launchFolder = join(stagingRoot(userDataPath), launchName);
  const ownFolder = join(launchFolder, randomUUID());
  const folder = join(ownFolder, "extension");
  // The launch's plugins share its folder. Made and removed without a pause, it can't vanish under one of them.
  mkdirSync(folder, { recursive: true });
  try {
    await work(folder);
  } finally {
    try {
      await rm(ownFolder, { recursive: true, force: true });
      rmdirSync(launchFolder);
    } catch {
      // Another plugin is still at work there, and will remove it.
    }
  }
}
