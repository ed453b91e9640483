import { maskSecrets } from "#shared/logging/masking.ts";

export interface LogTailEntry {
  t: string;
  source: string;
  level: "error" | "warn" | "info";
  text: string;
}

export interface LogTailOptions {
  maxLines: number;
  /** Counted in characters. */
  maxBytes: number;
  now?: () => number;
  redact?: boolean;
}

/** The log's latest lines, which the reports of fatal failures carry. */
export class LogTailBuffer {
  private readonly maxLines: number;
  private readonly maxLength: number;
  private entries: LogTailEntry[] = [];
  private length = 0;
  private droppedLines = 0;

  constructor(private readonly options: LogTailOptions) {
    this.maxLines = Math.max(1, options.maxLines);
    this.maxLength = Math.max(1, options.maxBytes);
  }

  push(source: string, level: LogTailEntry["level"], line: string, at = (this.options.now ?? Date.now)()): void {
    const trimmed = line.trimEnd();
    const text = (this.options.redact ? maskSecrets(trimmed) : trimmed).slice(0, this.maxLength);
    if (!text) return;
    this.entries.push({ t: new Date(at).toISOString(), source, level, text });
    this.length += text.length;
    while (this.entries.length > this.maxLines || this.length > this.maxLength) {
      this.length -= this.entries.shift()?.text.length ?? 0;
      this.droppedLines++;
    }
  }

  snapshot(process: string) {
    const { droppedLines } = this;
    return { process, entries: structuredClone(this.entries), truncated: droppedLines > 0, droppedLines };
  }

  size(): number {
    return this.entries.length;
  }

  clear(): void {
    this.entries = [];
    this.length = 0;
    this.droppedLines = 0;
  }
}
