import { rm } from "node:fs/promises";
import { isTransientFileError, retryTransientFileOp } from "@korvane/files";

/** What something still holds open stays, and goes at the next start. */
export async function removeDirWithRetry(path: string): Promise<void> {
  const remove = () => rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });
  await retryTransientFileOp(remove, 3).catch((error) => {
    if (!isTransientFileError(error)) throw error;
  });
}
