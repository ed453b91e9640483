import { appendFileSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { replaceFileSync } from "./replaceFile.ts";

/**
 * A file of JSON lines, each with its time first, that is emptied (or cut to its last `keptBytes`) before it would
 * outgrow its cap.
 * It writes synchronously, so that the line before a crash is there, and several processes may append to one file.
 */
export class CappedJournal {
  constructor(
    private readonly path: string,
    private readonly maxBytes: number,
    private readonly now: () => number = Date.now,
    private readonly keptBytes = 0,
  ) {}

  append(entry: object): void {
    const line = `${JSON.stringify({ timestamp: new Date(this.now()).toISOString(), ...entry })}\n`;
    mkdirSync(dirname(this.path), { recursive: true });
    const size = statSync(this.path, { throwIfNoEntry: false })?.size ?? 0;
    if (size + Buffer.byteLength(line) > this.maxBytes) this.cut();
    appendFileSync(this.path, line);
  }

  private cut(): void {
    if (this.keptBytes === 0) return void writeFileSync(this.path, "");
    const tail = readFileSync(this.path).subarray(-this.keptBytes);
    // The cut falls into a line, which would be no JSON any more.
    replaceFileSync(this.path, tail.subarray(tail.indexOf("\n") + 1));
  }
}
