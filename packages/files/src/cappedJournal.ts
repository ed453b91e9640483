import { appendFileSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/**
 * A file of JSON lines, each with its time first, that is emptied before it would outgrow its cap.
 * It writes synchronously, so that the line before a crash is there, and several processes may append to one file.
 */
export class CappedJournal {
  constructor(
    private readonly path: string,
    private readonly maxBytes: number,
    private readonly now: () => number = Date.now,
  ) {}

  append(entry: object): void {
    const line = `${JSON.stringify({ timestamp: new Date(this.now()).toISOString(), ...entry })}\n`;
    mkdirSync(dirname(this.path), { recursive: true });
    const size = statSync(this.path, { throwIfNoEntry: false })?.size ?? 0;
    if (size + Buffer.byteLength(line) > this.maxBytes) writeFileSync(this.path, "");
    appendFileSync(this.path, line);
  }
}
