import { rmSync } from "node:fs";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { type Check, ifValid } from "@korvane/protocol";

/** One record that is on disk when `write` returns. It is used while the process fails, so nothing here throws. */
export class JournalFile<Content> {
  constructor(
    private readonly path: string,
    private readonly record: Check<Content>,
    private readonly description: string,
  ) {}

  read(): Content | null {
    return ifValid(this.record, readJsonFile(this.path)) ?? null;
  }

  write(content: Content): void {
    try {
      replaceFileSync(this.path, JSON.stringify(content), { mode: 0o600 });
    } catch (error) {
      console.warn(`[observability] ${this.description} write failed`, error);
    }
  }

  clear(): void {
    try {
      rmSync(this.path, { force: true });
    } catch {
      // What stays is replayed under the same event id, which the service takes once.
    }
  }
}
