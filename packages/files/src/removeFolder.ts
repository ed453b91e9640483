import { lstat } from "node:fs/promises";
import { Worker } from "node:worker_threads";
import { isMissingFileError } from "./fileErrors.ts";

const REMOVE = `const { workerData } = require("node:worker_threads");
require("node:fs").rmSync(workerData, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });`;

/** Deletes a folder, however full it is, in a thread of its own: each file costs the thread that deletes it some time. */
export async function removeFolder(path: string): Promise<void> {
  try {
    await lstat(path);
  } catch (error) {
    if (isMissingFileError(error)) return;
    throw error;
  }
  await new Promise<void>((resolve, reject) => {
    const worker = new Worker(REMOVE, { eval: true, execArgv: [], workerData: path });
    worker.on("error", reject).on("exit", () => resolve());
  });
}
