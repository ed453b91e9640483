import { isTransientFileError, removeFolder, retryTransientFileOp } from "@korvane/files";

/** What something still holds open stays, and goes at the next start. */
export async function removeDirWithRetry(path: string): Promise<void> {
  await retryTransientFileOp(() => removeFolder(path), 3).catch((error) => {
    if (!isTransientFileError(error)) throw error;
  });
}
