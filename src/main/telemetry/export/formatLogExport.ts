/*
 * Lays out an export as plain text: a header about the app, the system and the chosen range, then
 * one block per file with its details and lines. It neither reads files nor filters lines, but
 * prints the sections in the order given.
 */
import { arch, platform, release } from "node:os";
import { APP_VERSION } from "#shared/release.ts";
import type { LogFile } from "./logSources.ts";

export interface LogSection {
  file: LogFile;
  lines: string[];
  /**
   * Counts blank and too old lines as well, so that a block can show how much was left out.
   */
  totalLines: number;
}

export interface LogExportHeader {
  exportedAt: number;
  range: string;
  cutoff: number | null;
  runtimeVersion: string;
  sessionId: string;
  maxBytes: number;
  truncated: boolean;
}

const RULE = "=".repeat(64);

export function formatLogExport(header: LogExportHeader, sections: LogSection[]): string {
  const head = [
    RULE,
    "Quorell log export",
    RULE,
    ...labelled({
      exportedAt: isoTime(header.exportedAt),
      range: `${header.range} (since ${header.cutoff === null ? "all retained" : isoTime(header.cutoff)})`,
      appVersion: APP_VERSION,
      runtime: header.runtimeVersion || "unknown",
      os: `${platform()} ${arch()} ${release()}`,
      sessionId: header.sessionId,
      sourceFiles: sections.length,
      maxBytes: header.maxBytes,
      truncated: header.truncated ? "yes" : "no",
      note: "RAW - no redaction applied",
    }),
    RULE,
    "",
  ];
  // The header ends in an empty entry, so the first section starts on its own line. Sections end
  // the same way, and joining them with another line break puts a blank line between two.
  return head.join("\n") + sections.map(formatSection).join("\n");
}

/**
 * `map` supplies the index and the whole array, from which the title gets its count, such as
 * (2/2).
 */
function formatSection({ file, lines, totalLines }: LogSection, index: number, all: LogSection[]): string {
  return [
    RULE,
    `[${file.source.id}] ${file.source.label} (${index + 1}/${all.length})`,
    RULE,
    ...labelled({
      path: file.path,
      size: `${file.size} bytes`,
      mtime: isoTime(file.modifiedAt),
      lines: `${lines.length} included / ${totalLines} total`,
    }),
    "-".repeat(64),
    ...lines,
    "",
  ].join("\n");
}

function labelled(values: Record<string, string | number>): string[] {
  // The label and its colon are padded to 13 characters: "range:" gets seven spaces,
  // "sourceFiles:" one.
  return Object.entries(values).map(([label, value]) => `${`${label}:`.padEnd(13)}${value}`);
}

function isoTime(time: number): string {
  return new Date(time).toISOString();
}
