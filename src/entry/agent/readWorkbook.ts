/*
 * Reads a piece of a workbook in a worker made for that one call, and stops the worker when the
 * job ends, fails or is aborted.
 */
import type { ReadWorkbook } from "@korvane/agent-core/gateway";
import { JobWorker } from "../../main/app/workerJobs.ts";
import { builtFiles } from "../builtFiles.ts";

/** In a thread: a large workbook would keep every session waiting. */
export const readWorkbook: ReadWorkbook = async (path, piece, signal) => {
  const worker = new JobWorker(builtFiles.processEntry("workbook-worker"));
  const stop = () => void worker.stop();
  signal.addEventListener("abort", stop);
  try {
    // The `await` matters: without it `finally` would stop the worker before the job is done.
    return await worker.run({ path, ...piece });
  } finally {
    signal.removeEventListener("abort", stop);
    stop();
  }
};
