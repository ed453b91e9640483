/*
 * Turns one event of an export, preview or import into one log entry. The counts of a preview are
 * picked by name, so its account ids stay out of the log, and paths are cut down to their last
 * part. Failures go out as errors with a description of the cause, everything else as information.
 */
import { basename, dirname } from "node:path";
import { pick } from "es-toolkit";
import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";

export interface DataTransferEvent {
  operation: "export" | "preflight-import" | "import";
  status: "started" | "completed" | "failed";
  backupPath: string;
  includeDownloads?: boolean;
  skippedFileCount?: number;
  preview?: BackupPreview;
  error?: unknown;
}

/** Names files but no folders, which tell who the user is. */
export function logDataTransfer(log: Logger, event: DataTransferEvent): void {
  const { operation, status, backupPath, includeDownloads, skippedFileCount, preview, error } = event;
  const details = {
    operation,
    status,
    includeDownloads,
    skippedFileCount,
    backupFileName: basename(backupPath),
    ...(preview &&
      pick(preview, [
        "fileCount",
        "accountCount",
        "companyCount",
        "browserProfileCount",
        "downloadFileCount",
        "requiresReplace",
      ])),
  };
  if (status === "failed") {
    log.error(`[data-transfer] ${operation} failed`, { ...details, ...describeFailure(error, dirname(backupPath)) });
  } else {
    log.info(`[data-transfer] ${operation} ${status}`, details);
  }
}

function describeFailure(error: unknown, backupFolder: string) {
  // `Object` turns null and undefined into an empty object, so anything thrown can be taken apart
  // here.
  const { code = "unknown", syscall = "unknown", path, dest } = Object(error);
  const [failedPath, destination] = [path, dest].map((value) => (typeof value === "string" ? value : undefined));
  // Only the backup's own folder counts, not those below it: for a backup in `/b`, a failure at
  // `/b/x.tmp` is at the destination, one at `/b/c/x.tmp` isn't.
  const isAtDestination = [failedPath, destination].some((place) => place && dirname(place) === backupFolder);
  return {
    code,
    syscall,
    errorType: errorName(error),
    failureLocation: isAtDestination ? "backup-destination" : "source-or-staging",
    failedFileName: failedPath && basename(failedPath),
    destinationFileName: destination && basename(destination),
  };
}
