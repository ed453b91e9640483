import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { CappedJournal } from "@korvane/files";
import { isPlainObject } from "@korvane/protocol";
import { pick } from "es-toolkit";
import type { Logger } from "#shared/logging/Logger.ts";

const UPDATE_DIAGNOSTICS_MAX_BYTES = 1024 * 1024;

/** The only fields that reach the journal. None holds a message, so the file can be given to support. */
const FIELDS = [
  "attemptId",
  "updateSessionId",
  "stage",
  "phase",
  "code",
  "status",
  "outcome",
  "durationMs",
  "version",
  "currentVersion",
  "expectedVersion",
  "actualVersion",
  "occurredAt",
  "releaseRevision",
  "artifactSha512",
  "artifactSize",
  "mandatory",
  "channel",
  "platform",
  "arch",
  "trigger",
  "errorCategory",
  "percent",
  "transferredBytes",
  "totalBytes",
  "bytesPerSecond",
  "ageMs",
  "reason",
  "errno",
] as const;

export type UpdateFacts = Partial<Record<(typeof FIELDS)[number], unknown>>;
export type UpdateDiagnosticEntry = UpdateFacts & { timestamp: string };

/** What happened to each update, through restarts and reinstallations. */
export class UpdateJournal {
  private readonly path: string;
  private readonly file: CappedJournal;

  constructor(
    userDataDir: string,
    private readonly log: Logger,
    now: () => number,
  ) {
    this.path = join(userDataDir, "update-diagnostics.jsonl");
    this.file = new CappedJournal(this.path, UPDATE_DIAGNOSTICS_MAX_BYTES, now, UPDATE_DIAGNOSTICS_MAX_BYTES / 2);
  }

  /** No update waits for its journal, or fails with it. */
  append(facts: UpdateFacts): void {
    try {
      this.file.append(pickFacts(facts));
    } catch (error) {
      this.log.warn("[update-telemetry] failed to persist local update diagnostics", error);
    }
  }

  /** Oldest first. A file that something else has blown up counts as empty. */
  read(): UpdateDiagnosticEntry[] {
    try {
      const stat = statSync(this.path);
      if (!stat.isFile() || stat.size > UPDATE_DIAGNOSTICS_MAX_BYTES) return [];
      return readFileSync(this.path, "utf8").split("\n").flatMap(parseEntry);
    } catch {
      return [];
    }
  }
}

function pickFacts(facts: Record<string, unknown>): UpdateFacts {
  return pick(facts, FIELDS as unknown as string[]);
}

function parseEntry(line: string): UpdateDiagnosticEntry[] {
  try {
    const entry: unknown = JSON.parse(line);
    if (!isPlainObject(entry) || typeof entry.timestamp !== "string") return [];
    return [{ timestamp: entry.timestamp, ...pickFacts(entry) }];
  } catch {
    return [];
  }
}
