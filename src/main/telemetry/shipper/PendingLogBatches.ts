import { randomUUID } from "node:crypto";
import { readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";

const MAX_FILES = 200;
const MAX_BYTES = 20 * 1024 * 1024;

/** The folder of uploads that wait, a file each. When it is full, the oldest go. */
export class PendingLogBatches {
  private lastStamp = 0;

  constructor(
    private readonly folder: string,
    private readonly now: () => number,
  ) {}

  /** Oldest first. */
  paths(): string[] {
    try {
      const names = readdirSync(this.folder).filter((name) => name.endsWith(".gz"));
      return names.sort().map((name) => join(this.folder, name));
    } catch {
      return [];
    }
  }

  store(body: Uint8Array): void {
    // Batches of one millisecond must still sort in the order they were made.
    this.lastStamp = Math.max(this.now(), this.lastStamp + 1);
    replaceFileSync(join(this.folder, `${this.lastStamp}-${randomUUID()}.gz`), body, { mode: 0o600 });
    this.prune();
  }

  private prune(): void {
    let bytes = 0;
    for (const [newer, path] of this.paths().reverse().entries()) {
      bytes += statSync(path, { throwIfNoEntry: false })?.size ?? 0;
      if (newer >= MAX_FILES || bytes > MAX_BYTES) rmSync(path, { force: true });
    }
  }
}
