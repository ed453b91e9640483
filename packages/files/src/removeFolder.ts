import { lstat } from "node:fs/promises";
import { Worker } from "node:worker_threads";
import { isMissingFileError } from "./fileErrors.ts";

/** Nothing can be deleted from a folder that may not be written. A link is left alone, and so is where it leads. */
const REMOVE = `const { workerData } = require("node:worker_threads");
const { chmodSync, lstatSync, readdirSync, rmSync } = require("node:fs");
const remove = () => rmSync(workerData, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });
function unlock(path) {
  if (!lstatSync(path).isDirectory()) return;
  chmodSync(path, 0o700);
  for (const name of readdirSync(path)) unlock(path + "/" + name);
}
try {
  remove();
} catch (error) {
  if (error.code !== "EACCES") throw error;
  unlock(workerData);
  remove();
}`;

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
