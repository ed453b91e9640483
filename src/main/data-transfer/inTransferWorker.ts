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

/** The same jobs, each in a thread of its own. */
export function inTransferWorker(scriptPath: string): TransferWorker {
  let spare: JobWorker | undefined;
  const packing = new Set<JobWorker>();
  const run =
    <Order, Result>(name: keyof TransferJobs) =>
    async (order: Order) => {
      const worker = spare ?? new JobWorker(scriptPath);
      spare = undefined;
      if (name === "archiveSnapshot") packing.add(worker);
      try {
        return await worker.run<Result>({ name, order } satisfies TransferJob);
      } finally {
        packing.delete(worker);
      }
    };
  return {
    warmUp() {
      spare ??= new JobWorker(scriptPath, { isSpare: true });
    },
    async stopPacking() {
      await Promise.all([...packing].map((worker) => worker.stop()));
    },
    estimateExport: run("estimateExport"),
    takeSnapshot: run("takeSnapshot"),
    archiveSnapshot: run("archiveSnapshot"),
    previewBackup: run("previewBackup"),
    importBackup: run("importBackup"),
    exportLegacyDatabaseSnapshot: run("exportLegacyDatabaseSnapshot"),
    migrateConversationStores: run("migrateConversationStores"),
    assertSoundMainDatabase: run("assertSoundMainDatabase"),
  };
}
