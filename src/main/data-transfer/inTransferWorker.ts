import type { ExportEstimate } from "#shared/dataTransfer/backupExport.ts";
import { JobWorker } from "../app/workerJobs.ts";
import type { transferJobs } from "./transferJobs.ts";

export type TransferJobs = typeof transferJobs;

export interface TransferJob {
  name: keyof TransferJobs;
  order: unknown;
}

export interface TransferWorker extends TransferJobs {
  /** Has a thread ready for the next job, for when others will wait for it. */
  warmUp(): void;
  /** Makes every `archiveSnapshot` fail that runs now. */
  stopPacking(): Promise<void>;
}

/** The same jobs, each in a thread of its own. After an estimate one waits for the next, since choices change it. */
export function inTransferWorker(scriptPath: string): TransferWorker {
  let spare: JobWorker | undefined;
  const packing = new Set<JobWorker>();
  const run =
    <Order, Result>(name: keyof TransferJobs) =>
    async (order: Order) => {
      const worker = spare && !spare.hasEnded ? spare : new JobWorker(scriptPath);
      spare = undefined;
      if (name === "archiveSnapshot") packing.add(worker);
      try {
        return await worker.run<Result>({ name, order } satisfies TransferJob);
      } finally {
        packing.delete(worker);
      }
    };
  const warmUp = () => {
    if (!spare || spare.hasEnded) spare = new JobWorker(scriptPath, { isSpare: true });
  };
  const estimate = run<Parameters<TransferJobs["estimateExport"]>[0], ExportEstimate>("estimateExport");
  return {
    warmUp,
    async stopPacking() {
      await Promise.all([...packing].map((worker) => worker.stop()));
    },
    async estimateExport(order) {
      const estimated = await estimate(order);
      warmUp();
      return estimated;
    },
    takeSnapshot: run("takeSnapshot"),
    archiveSnapshot: run("archiveSnapshot"),
    previewBackup: run("previewBackup"),
    importBackup: run("importBackup"),
    exportLegacyDatabaseSnapshot: run("exportLegacyDatabaseSnapshot"),
    migrateConversationStores: run("migrateConversationStores"),
    assertSoundMainDatabase: run("assertSoundMainDatabase"),
  };
}
