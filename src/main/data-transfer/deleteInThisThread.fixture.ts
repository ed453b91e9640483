import { EventEmitter } from "node:events";
import { rmSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import threads, { type WorkerOptions } from "node:worker_threads";

const removeFolder = (path: string) => rmSync(path, { recursive: true });

/**
 * Whole folders are deleted in a thread, which is given their path. It takes as long to start as a process, and an import
 * needs several. Returns what brings the threads back.
 */
export function deleteInThisThread(remove = removeFolder): () => void {
  const { Worker } = threads;
  function startThread(script: string | URL, options: WorkerOptions = {}) {
    if (!options.eval) return new Worker(script, options);
    remove(options.workerData);
    const thread = new EventEmitter();
    setImmediate(() => thread.emit("exit", 0));
    return thread;
  }
  const replaceWorker = (replacement: unknown) => {
    Object.assign(threads, { Worker: replacement });
    syncBuiltinESMExports();
  };
  replaceWorker(startThread);
  return () => replaceWorker(Worker);
}
