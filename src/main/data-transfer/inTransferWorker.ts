import { runWorkerJob } from "../app/workerJobs.ts";
import type { transferJobs } from "./transferJobs.ts";

export type TransferJobs = typeof transferJobs;

export interface TransferJob {
  name: keyof TransferJobs;
  order: unknown;
}

/** The same jobs, each in a thread of its own. */
export function inTransferWorker(scriptPath: string): TransferJobs {
  const run =
    <Order, Result>(name: keyof TransferJobs) =>
    (order: Order) =>
      runWorkerJob<Result>(scriptPath, { name, order } satisfies TransferJob);
  return {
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
