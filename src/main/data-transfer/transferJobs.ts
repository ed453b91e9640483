import { exportLegacyDatabaseSnapshot } from "../migration/legacyTables.ts";
import { migrateConversationStores } from "../migration/migrateConversationStores.ts";
import { assertSoundMainDatabase } from "../storage/mainDatabase.ts";
import { collectExportFiles, summarizeExportEstimate } from "./content/collectExportFiles.ts";
import { archiveSnapshot } from "./export/archiveSnapshot.ts";
import { takeSnapshot } from "./export/takeSnapshot.ts";
import { importBackup, previewBackup } from "./import/importBackup.ts";

/** All that reads the user's files, however large. Each job blocks its thread. */
export const transferJobs = {
  estimateExport: async (order: { userDataDir: string; includeDownloads: boolean }) =>
    summarizeExportEstimate(collectExportFiles(order.userDataDir, order)),
  takeSnapshot,
  archiveSnapshot,
  previewBackup,
  importBackup,
  exportLegacyDatabaseSnapshot,
  migrateConversationStores,
  assertSoundMainDatabase: async (path: string) => assertSoundMainDatabase(path),
};
