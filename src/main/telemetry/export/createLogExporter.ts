/*
 * Counts the log files for the developer panel and exports them as one text file. The IPC handlers
 * check each request before the exporter sees it, and both operations get their files from
 * `listLogSources`. An export drops files outside the range, picks those within the size budget,
 * asks for a target, and only then reads the files and filters their lines for `formatLogExport`.
 * Overlapping exports share one promise, held by the exporter.
 */
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { checked } from "@korvane/protocol";
import type { AppWindow, Shell } from "@korvane/shell";
import { sumBy } from "es-toolkit/math";
import {
  LogExportRequest,
  type LogExportResult,
  type LogInventory,
  LogScope,
} from "#shared/logging/logExportRecords.ts";
import type { IpcRegistry } from "../../app/IpcRegistry.ts";
import type { UserDataPaths } from "../../app/userDataPaths.ts";
import type { MainLog } from "../log/MainLog.ts";
import { formatLogExport, type LogSection } from "./formatLogExport.ts";
import { type LogFile, listLogSources } from "./logSources.ts";

export interface LogExporter {
  getInventory(scope: LogScope): Promise<LogInventory>;
  /** A call during an export gets that export's result. */
  exportLogs(request: LogExportRequest, parentWindow: AppWindow | null): Promise<LogExportResult>;
}

export interface LogExporterOptions {
  shell: Pick<Shell, "app" | "dialogs">;
  log: Pick<MainLog, "path" | "sessionId" | "warn">;
  paths: UserDataPaths;
  now?: () => number;
}

/**
 * Counted in whole file sizes as listed, before old lines are dropped, and not in the bytes
 * finally written.
 */
const MAX_EXPORT_BYTES = 10 * 1024 * 1024;
const HOUR_MS = 60 * 60_000;
const RANGE_MS = { "1h": HOUR_MS, "24h": 24 * HOUR_MS, "7d": 7 * 24 * HOUR_MS };

/**
 * `checked` has to come first, because the account and company ids of the scope become parts of
 * folder paths. The asking page's window becomes the parent of the save dialog.
 */
export function registerLogExportIpc(registry: IpcRegistry, exporter: LogExporter): void {
  registry
    .handle("dev-panel:logs-inventory", (_sender, scope) => exporter.getInventory(checked(LogScope, scope)))
    .handle("dev-panel:export-logs", ({ window }, request) =>
      exporter.exportLogs(checked(LogExportRequest, request), window),
    );
}

export function createLogExporter(options: LogExporterOptions): LogExporter {
  let running: Promise<LogExportResult> | null = null;
  return {
    async getInventory(scope) {
      const listed = await listLogSources(options.log.path(), options.paths, scope);
      // `Math.max` of no numbers is -Infinity, so a source without files gets null as its latest
      // time.
      const sources = listed.map(({ source, files }) => ({
        ...source,
        ...totalsOf(files),
        latestAt: files.length > 0 ? Math.max(...files.map((file) => file.modifiedAt)) : null,
      }));
      return { sources, ...totalsOf(listed.flatMap(({ files }) => files)) };
    },
    exportLogs(request, parentWindow) {
      // A second caller gets the running export even if it asked for another range or scope.
      // Clearing in `finally` lets the next call start afresh after a failure or a cancellation
      // too.
      running ??= exportLogs(options, request, parentWindow).finally(() => {
        running = null;
      });
      return running;
    },
  };
}

async function exportLogs(
  { shell, log, paths, now = Date.now }: LogExporterOptions,
  { range, scope }: LogExportRequest,
  parentWindow: AppWindow | null,
): Promise<LogExportResult> {
  // Read once, so that the cutoff, the suggested file name and the header agree however long the
  // dialog stays open.
  const exportedAt = now();
  const cutoff = range === "all" ? null : exportedAt - RANGE_MS[range];
  // Files go oldest first within a source, while the sources keep their order. A file last
  // modified before the cutoff is dropped unread.
  const inRange = (await listLogSources(log.path(), paths, scope))
    .flatMap(({ files }) => files.sort((a, b) => a.modifiedAt - b.modifiedAt))
    .filter((file) => cutoff === null || file.modifiedAt >= cutoff);
  if (inRange.length === 0) return { status: "empty", reason: "No log files found in the selected range." };
  const selected = selectWithinBudget(inRange);

  const folder = [shell.app.path("downloads"), shell.app.path("documents")].find(existsSync) ?? paths.userDataDir;
  // Colons aren't allowed in Windows file names, so 12:00:00.000Z becomes 12-00-00-000Z.
  const filePath = await shell.dialogs.save(parentWindow, {
    title: "Export logs",
    defaultPath: join(folder, `quorell-logs-${new Date(exportedAt).toISOString().replace(/[:.]/g, "-")}.log`),
    filters: [{ name: "Log files", extensions: ["log"] }],
  });
  if (!filePath) return { status: "canceled" };

  const sections: LogSection[] = [];
  // A file can vanish or be rotated while the dialog is open, so one that can't be read is logged
  // and left out, and the others are still exported.
  for (const file of selected) {
    try {
      sections.push(await readSection(file, cutoff));
    } catch (error) {
      log.warn("[dev-panel] failed to read log file for export", file.path, error);
    }
  }
  if (sections.length === 0) return { status: "empty", reason: "Log files could not be read." };

  // Tells only of files left out for their size; unreadable ones don't count.
  const truncated = selected.length < inRange.length;
  const launch = { runtimeVersion: shell.app.versions.shell, sessionId: log.sessionId };
  const text = formatLogExport(
    { ...launch, exportedAt, range, cutoff, maxBytes: MAX_EXPORT_BYTES, truncated },
    sections,
  );
  await writeFile(filePath, text);
  return {
    status: "saved",
    filePath,
    bytesWritten: Buffer.byteLength(text),
    includedFiles: sections.length,
    includedLines: sumBy(sections, ({ lines }) => lines.length),
    truncated,
  };
}

/** The newest file whatever its size, then every older one that still fits; in the order given. */
function selectWithinBudget(files: LogFile[]): LogFile[] {
  const taken = new Set<LogFile>();
  let bytes = 0;
  // Newest first, with the path deciding between equal times. With sizes of 9, 3 and 1 MiB the
  // first is taken, the second would make 12 and is passed over, and the third brings the sum to
  // exactly 10, which still fits.
  for (const file of files.toSorted((a, b) => b.modifiedAt - a.modifiedAt || (a.path < b.path ? -1 : 1))) {
    if (taken.size > 0 && bytes + file.size > MAX_EXPORT_BYTES) continue;
    taken.add(file);
    bytes += file.size;
  }
  return files.filter((file) => taken.has(file));
}

async function readSection(file: LogFile, cutoff: number | null): Promise<LogSection> {
  const all = (await readFile(file.path, "utf8")).split(/\r?\n/);
  // A final line break leaves an empty string after the split, which isn't a line. An empty file
  // thus has 0 lines.
  if (all.at(-1) === "") all.pop();
  const timeKey = file.source.id === "main" ? "timestamp" : "time";
  // Blank lines are dropped even without a cutoff, but remain in the total.
  const lines = all.filter((line) => line && (cutoff === null || !isOlderThan(cutoff, line, timeKey)));
  return { file, lines, totalLines: all.length };
}

/** A line without a readable time is never too old. */
function isOlderThan(cutoff: number, line: string, timeKey: string): boolean {
  try {
    // Text that isn't JSON throws and so does a bare `null`; both end in the catch and the line is
    // kept. An unreadable date parses to NaN, which is not below any cutoff.
    const time: unknown = JSON.parse(line)[timeKey];
    return typeof time === "string" && Date.parse(time) < cutoff;
  } catch {
    return false;
  }
}

function totalsOf(files: LogFile[]) {
  return { fileCount: files.length, totalBytes: sumBy(files, (file) => file.size) };
}
