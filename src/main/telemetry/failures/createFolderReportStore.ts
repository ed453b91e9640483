/*
 * Waiting error reports are saved as JSON files named after their event ids, so saving the same id
 * again replaces its file.
 */
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { check } from "@korvane/protocol";
import { QueuedReport, type ReportStore } from "#shared/failures/ErrorReportOutbox.ts";

/** One file for each waiting error report. A folder serves one process. */
export function createFolderReportStore(folder: string): ReportStore {
  // Encoding keeps an id within the folder as a single name: "a/b" becomes "a%2Fb.json".
  const pathOf = (eventId: string) => join(folder, `${encodeURIComponent(eventId)}.json`);
  return {
    // A file that fails the check is passed over, and the others still load.
    load: () =>
      readdirSync(folder)
        .filter((name) => name.endsWith(".json"))
        .map((name) => check(QueuedReport, readJsonFile(join(folder, name))))
        .flatMap((report) => (report.ok ? [report.value] : [])),
    save: (report) => replaceFileSync(pathOf(report.eventId), JSON.stringify(report), { mode: 0o600 }),
    remove: (eventId) => rmSync(pathOf(eventId), { force: true }),
  };
}
