/*
 * An uncaught startup error is stored as one JSON record, and a later launch hands it to the
 * failure reporter. The record is removed only from the delivery callback, so a launch that ends
 * before that leaves it in place for the next one. There is room for a single record: a second
 * failure replaces the first.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { openRecord, z } from "@korvane/protocol";
import { rebuildError } from "#shared/failures/rebuildError.ts";
import { JournalFile } from "./JournalFile.ts";
import type { MainFailureReporter } from "./MainFailureReporter.ts";

const EarlyStartupFailure = openRecord({
  occurrenceId: z.string(),
  at: z.number(),
  release: z.string(),
  environment: z.string(),
  error: openRecord({ name: z.string(), message: z.string(), stack: z.string().optional() }),
});
type EarlyStartupFailure = z.infer<typeof EarlyStartupFailure>;

/** Keeps the last uncaught error of a launch whose reporter wasn't running, for a later launch to tell. */
export class EarlyStartupJournal {
  private readonly file: JournalFile<EarlyStartupFailure>;

  constructor(
    folder: string,
    private readonly now: () => number = Date.now,
  ) {
    this.file = new JournalFile(join(folder, "early-startup.json"), EarlyStartupFailure, "early startup journal");
  }

  write(thrown: unknown, release: string, environment: string): void {
    // A thrown value that isn't an Error is wrapped: throwing "boom" stores the message "boom",
    // with a stack that starts here.
    const { name, message, stack } = thrown instanceof Error ? thrown : new Error(String(thrown));
    // These are copied one by one because JSON.stringify would leave out an Error's message and
    // stack, which aren't enumerable.
    const error = { name, message, stack };
    this.file.write({ occurrenceId: randomUUID(), at: this.now(), release, environment, error });
  }

  read(): EarlyStartupFailure | null {
    return this.file.read();
  }

  clear(): void {
    this.file.clear();
  }

  replay(reporter: Pick<MainFailureReporter, "replay">): void {
    const failure = this.read();
    if (!failure) return;
    const { occurrenceId, release, environment, at } = failure;
    const report = {
      component: "desktop",
      operation: "startup",
      stage: "before_sdk",
      code: "EARLY_STARTUP_FAILED",
      occurrenceId,
      context: { originalRelease: release, originalEnvironment: environment, occurredAt: at },
    };
    reporter.replay(rebuildError(failure.error), report, () => {
      // Another launch may have failed while this report waited.
      if (this.read()?.occurrenceId === occurrenceId) this.clear();
    });
  }
}
