import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { readLastLogLines } from "../log/logFile.ts";
import type { MainLog } from "../log/MainLog.ts";
import { JournalFile } from "./JournalFile.ts";
import { LogTailBuffer } from "./LogTailBuffer.ts";
import type { MainFailureReporter } from "./MainFailureReporter.ts";
import { CrashSessionMarker, PendingCrashReplay } from "./PendingCrashReplay.ts";

export interface CrashSessionOptions {
  folder: string;
  channel: string;
  release: string;
  log: Pick<MainLog, "path" | "subscribeLogLines">;
  reporter: Pick<MainFailureReporter, "replay" | "setFailureLogTail">;
  now: () => number;
}

const TAIL_LIMITS = { lines: 120, characters: 16 * 1024 };
/** Enough of the file to fill the tail, with the fields that each stored line has besides its text. */
const TAIL_FILE_BYTES = 128 * 1024;

/** Marks a launch as running until it ends in order, so that the next one can tell when it didn't. */
export class CrashSessionJournal {
  private readonly file: JournalFile<CrashSessionMarker>;
  private readonly pending: PendingCrashReplay;
  private session: CrashSessionMarker | null = null;

  constructor(private readonly options: CrashSessionOptions) {
    this.file = new JournalFile(join(options.folder, "crash-session.json"), CrashSessionMarker, "crash session marker");
    this.pending = new PendingCrashReplay(join(options.folder, "crash-session.pending.json"));
  }

  /** Only for the holder of the single-instance lock: to any other launch a healthy application looks lost. */
  startSession(): void {
    const { release, channel, now } = this.options;
    const previous = this.file.read();
    const lost = previous?.state === "running" ? previous : null;
    if (lost) this.pending.push(lost);
    const startedAt = now();
    this.write({
      occurrenceId: randomUUID(),
      pid: process.pid,
      release,
      environment: channel,
      startedAt,
      state: "running",
      updatedAt: startedAt,
    });
    this.keepLogTail(lost);
  }

  replayStaleSession(): void {
    if (this.session?.state !== "running") return;
    for (const { occurrenceId, pid, startedAt, updatedAt, release, environment } of this.pending.list()) {
      const report = {
        component: "desktop",
        operation: "main",
        stage: "process_exit",
        code: "MAIN_PROCESS_LOST",
        kind: "process_loss",
        occurrenceId,
        context: {
          previousPid: pid,
          startedAt,
          occurredAt: updatedAt,
          originalRelease: release,
          originalEnvironment: environment,
        },
      };
      const error = new Error(`Main process terminated unexpectedly (pid ${pid})`);
      this.options.reporter.replay(error, report, () => this.pending.remove(occurrenceId));
    }
  }

  markFatalReported(): void {
    this.settle("fatal-reported");
  }

  settleCleanExit(): void {
    this.settle("clean-exit");
  }

  private settle(state: CrashSessionMarker["state"]): void {
    if (this.session?.state === "running") this.write({ ...this.session, state, updatedAt: this.options.now() });
  }

  private write(session: CrashSessionMarker): void {
    this.session = session;
    this.file.write(session);
  }

  /** After a lost launch the tail begins with that launch's last lines: they are what its report is read for. */
  private keepLogTail(lost: CrashSessionMarker | null): void {
    const { log, reporter, now } = this.options;
    const tail = new LogTailBuffer(TAIL_LIMITS);
    const push = (line: { source?: unknown; level: string; message: string; stack?: string }, at = now()) => {
      const level = line.level === "error" || line.level === "warn" ? line.level : "info";
      tail.push(String(line.source), level, line.stack ? `${line.message}\n${line.stack}` : line.message, at);
    };
    if (lost) {
      for (const line of readLastLogLines(log.path(), TAIL_FILE_BYTES)) {
        const at = Date.parse(String(line.timestamp));
        if (at >= lost.startedAt) push(line, at);
      }
    }
    log.subscribeLogLines(push);
    reporter.setFailureLogTail(tail);
  }
}
