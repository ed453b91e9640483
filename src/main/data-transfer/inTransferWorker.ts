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
}

/** The same jobs, each in a thread of its own. */
export function inTransferWorker(scriptPath: string): TransferWorker {
  let spare: JobWorker | undefined;
  const run =
    <Order, Result>(name: keyof TransferJobs) =>
    (order: Order) => {
      const worker = spare ?? new JobWorker(scriptPath);
      spare = undefined;
      return worker.run<Result>({ name, order } satisfies TransferJob);
    };
  return {
    warmUp() {
      spare ??= new JobWorker(scriptPath, { isSpare: true });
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
