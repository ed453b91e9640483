/*
 * Hands a copy of the archive to a worker thread, waits for its exit, and turns cancellation, a
 * thrown error, a reported error or a silent end into a failure.
 */
import { Worker } from "node:worker_threads";
import { ManagedPluginError, throwIfCancelled } from "../ManagedPluginError.ts";
import { forEachSlice } from "./forEachSlice.ts";
import type { ExtractionAnswer, ExtractionJob } from "./runExtractionJob.ts";

/** Unpacks in a worker. However it ends, the worker has ended by then and writes nothing more. */
export async function extractPluginArchive(
  archive: Buffer,
  destinationDir: string,
  { signal, workerPath }: { signal: AbortSignal; workerPath: string },
): Promise<void> {
  throwIfCancelled(signal);
  // Transferring a buffer detaches it, so the worker gets a copy and the caller's archive stays
  // usable.
  const copy = new Uint8Array(archive.length);
  await forEachSlice(archive, signal, (slice, offset) => copy.set(slice, offset));
  const workerData: ExtractionJob = { archive: copy, destinationDir };
  const worker = new Worker(workerPath, { workerData, transferList: [copy.buffer] });

  let answer: ExtractionAnswer | undefined;
  let failure: unknown;
  const terminate = () => void worker.terminate();
  signal.addEventListener("abort", terminate);
  worker.on("message", (message) => {
    answer = message;
  });
  worker.on("error", (error) => {
    failure = error;
  });
  const exitCode = await new Promise((resolve) => worker.on("exit", resolve));
  signal.removeEventListener("abort", terminate);

  // A terminated worker also ends without an answer, so cancellation is asked for first; a "done"
  // sent before the abort doesn't count either.
  throwIfCancelled(signal);
  if (failure) throw failure;
  if (answer?.status === "done" && exitCode === 0) return;
  throw new ManagedPluginError(
    "BROWSER_PLUGIN_PREPARE_FAILED",
    answer && answer.status !== "done"
      ? "Unable to extract managed browser plugin ZIP"
      : "Managed browser plugin extraction worker stopped unexpectedly",
  );
}
