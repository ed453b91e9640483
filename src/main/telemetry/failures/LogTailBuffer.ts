/*
 * Log lines are masked, shortened and kept in memory within two limits, a count of lines and a
 * total of characters. The oldest go first, and the snapshot tells how many went.
 */
import { maskSecrets } from "#shared/logging/masking.ts";

export interface LogTailEntry {
  t: string;
  source: string;
  level: "error" | "warn" | "info";
  text: string;
}

export interface LogTailLimits {
  lines: number;
  characters: number;
}

/** The log's latest lines, which the reports of fatal failures carry. */
export class LogTailBuffer {
  private entries: LogTailEntry[] = [];
  private length = 0;
  private droppedLines = 0;

  constructor(private readonly limits: LogTailLimits) {}

  push(source: string, level: LogTailEntry["level"], line: string, at = Date.now()): void {
    const { lines, characters } = this.limits;
    // Masking precedes the cut, so that it sees each secret whole. The cut keeps one line from
    // exceeding the character limit by itself.
    const text = maskSecrets(line.trimEnd()).slice(0, characters);
    if (!text) return;
    this.entries.push({ t: new Date(at).toISOString(), source, level, text });
    this.length += text.length;
    // With a limit of 10 characters, texts of 6, 3 and 4 make 13; dropping the 6 leaves 7.
    while (this.entries.length > lines || this.length > characters) {
      this.length -= this.entries.shift()?.text.length ?? 0;
      this.droppedLines++;
    }
  }

  snapshot(process: string) {
    const { droppedLines } = this;
    return { process, entries: structuredClone(this.entries), truncated: droppedLines > 0, droppedLines };
  }
}
