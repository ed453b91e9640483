/*
 * Finds the log files that an inventory or export may use, grouped by source. The main process has
 * a fixed list of paths, while the agent's folders are scanned for names that fit its pattern.
 * Both kinds then pass through `describeFile`, so a missing file, a folder or a link drops out
 * without an error.
 */
import { lstat, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LogScope } from "#shared/logging/logExportRecords.ts";
import type { UserDataPaths } from "../../app/userDataPaths.ts";
import { rotatedLogPath } from "../log/logFile.ts";

export interface LogExportSource {
  id: "main" | "agent-global" | "agent-tenant";
  label: string;
  directory: string;
}

export interface LogFile {
  source: LogExportSource;
  path: string;
  size: number;
  modifiedAt: number;
}

/**
 * Anchored at both ends, with an optional number before the extension: korvane-2026-03-01-11.2.log
 * fits, notes.txt doesn't.
 */
const AGENT_LOG_NAME = /^korvane-\d{4}-\d{2}-\d{2}-\d{2}(?:\.\d+)?\.log$/;

/** The sources in the order of an export, each with its regular files. The scope must have passed its check. */
export function listLogSources(mainLogPath: string, paths: UserDataPaths, { accountId, companyId }: LogScope) {
  const sources: LogExportSource[] = [
    { id: "main", label: "Main process", directory: dirname(mainLogPath) },
    { id: "agent-global", label: "Agent (global)", directory: join(paths.korvaneHome, "logs") },
  ];
  if (accountId && companyId) {
    // The ids go into the path as they are, and `join` would resolve a ".." among them, hence the
    // need for a checked scope.
    const directory = join(paths.korvaneHome, "accounts", accountId, "companies", companyId, "logs");
    sources.push({ id: "agent-tenant", label: `Agent (${accountId}/${companyId})`, directory });
  }
  // The rotated log and the health journal count as the main process's files, beside its current
  // log.
  const mainPaths = [mainLogPath, rotatedLogPath(mainLogPath), paths.healthJournalPath];
  return Promise.all(
    sources.map(async (source) => {
      const candidates = source.id === "main" ? mainPaths : await agentLogPaths(source.directory);
      const files = await Promise.all(candidates.map((path) => describeFile(source, path)));
      return { source, files: files.filter((file) => file !== null) };
    }),
  );
}

async function agentLogPaths(directory: string): Promise<string[]> {
  // A folder that doesn't exist or can't be read simply has no logs.
  const names = await readdir(directory).catch(() => []);
  return names.filter((name) => AGENT_LOG_NAME.test(name)).map((name) => join(directory, name));
}

async function describeFile(source: LogExportSource, path: string): Promise<LogFile | null> {
  // `lstat` looks at the link itself instead of its target, so a symbolic link is never taken for
  // a regular file, wherever it leads.
  const stats = await lstat(path).catch(() => null);
  return stats?.isFile() ? { source, path, size: stats.size, modifiedAt: stats.mtimeMs } : null;
}
