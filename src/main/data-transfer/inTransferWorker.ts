import type { ExportEstimate } from "#shared/dataTransfer/backupExport.ts";
import { JobWorker } from "../app/workerJobs.ts";
import type { transferJobs } from "./transferJobs.ts";

export type TransferJobs = typeof transferJobs;

export interface TransferJob {
  name: keyof TransferJobs;
  order: unknown;
}

/** A job fails when its signal is aborted, once its thread has ended. */
type InWorker<Job> = Job extends (order: infer Order) => infer Result
  ? (order: Order, signal?: AbortSignal) => Result
  : never;

export type TransferWorker = { [Name in keyof TransferJobs]: InWorker<TransferJobs[Name]> } & {
  /** Has a thread ready for the next job, for when others will wait for it. */
  warmUp(): void;
};

/** The same jobs, each in a thread of its own. After an estimate one waits for the next, since choices change it. */
export function inTransferWorker(scriptPath: string): TransferWorker {
  let spare: JobWorker | undefined;
  const run =
    <Order, Result>(name: keyof TransferJobs) =>
    async (order: Order, signal?: AbortSignal) => {
      signal?.throwIfAborted();
      const worker = spare && !spare.hasEnded ? spare : new JobWorker(scriptPath);
      spare = undefined;
      const stop = () => void worker.stop();
      signal?.addEventListener("abort", stop);
      try {
        return await worker.run<Result>({ name, order } satisfies TransferJob);
      } finally {
        signal?.removeEventListener("abort", stop);
      }
    };
  const warmUp = () => {
    if (!spare || spare.hasEnded) spare = new JobWorker(scriptPath, { isSpare: true });
  };
  const estimate = run<Parameters<TransferJobs["estimateExport"]>[0], ExportEstimate>("estimateExport");
  return {
    warmUp,
    async estimateExport(order) {
      const estimated = await estimate(order);
      warmUp();
      return estimated;
    },
    takeSnapshot: run("takeSnapshot"),
    archiveSnapshot: run("archiveSnapshot"),
    previewBackup: run("previewBackup"),
    prepareImport: run("prepareImport"),
    exportLegacyDatabaseSnapshot: run("exportLegacyDatabaseSnapshot"),
    migrateConversationStores: run("migrateConversationStores"),
    assertSoundMainDatabase: run("assertSoundMainDatabase"),
  };
}
