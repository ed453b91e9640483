/*
 * Runs the same scan that a snapshot starts from and sums it up, copying nothing itself.
 */
import type { ExportEstimate } from "#shared/dataTransfer/backupExport.ts";
import { collectExportFiles, summarizeExportEstimate } from "../content/collectExportFiles.ts";

export async function estimateExport(order: {
  userDataDir: string;
  includeDownloads: boolean;
}): Promise<ExportEstimate> {
  return summarizeExportEstimate(collectExportFiles(order.userDataDir, order));
}
