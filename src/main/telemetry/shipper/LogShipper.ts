import { writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { readJsonFile } from "@korvane/files";
import { ifValid } from "@korvane/protocol";
import { chunk } from "es-toolkit/array";
import { backoffMs } from "#shared/backoffMs.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import { isRefusedForGood } from "#shared/failures/isRefusedForGood.ts";
import type { UserDataPaths } from "../../app/userDataPaths.ts";
import { parseLogLines, type StoredLogLine } from "../log/logFile.ts";
import type { MainLog } from "../log/MainLog.ts";
import { PendingLogBatches } from "./PendingLogBatches.ts";
import { MAX_BATCH_ENTRIES, packLogBatches } from "./packLogBatches.ts";
import { LogShipperCursor, readNewLogLines } from "./readNewLogLines.ts";

export interface LogShipperOptions {
  endpoint: string;
  apiKey: string;
  paths: Pick<UserDataPaths, "logShipperCursorPath" | "pendingLogsDir">;
  log: Pick<MainLog, "path" | "sessionId" | "info" | "warn">;
  homeDir: string;
  fetch: typeof fetch;
  now: () => number;
}

const TICK_MS = 10_000;
const FLUSH_COUNT = 50;
const FLUSH_AGE_MS = 30_000;
const BACKOFF = { baseMs: TICK_MS, capMs: 5 * 60_000 };
const UPLOAD_TIMEOUT_MS = 30_000;

/**
 * Uploads the log's warnings and errors. A line goes from the log into a pending file and from there to the service,
 * and the stored cursor passes it only once it is in that file: however the process ends, no line is lost.
 */
export class LogShipper {
  private readonly pending: PendingLogBatches;
  private cursor: LogShipperCursor | null;
  private storedCursor = "";
  private buffer: StoredLogLine[] = [];
  private lastFlushAt: number;
  private failures = 0;
  private backoffEnd = 0;
  private uploading: Promise<void> | null = null;
  private interval: NodeJS.Timeout | undefined;

  constructor(private readonly options: LogShipperOptions) {
    this.pending = new PendingLogBatches(options.paths.pendingLogsDir, options.now);
    this.cursor = ifValid(LogShipperCursor, readJsonFile(options.paths.logShipperCursorPath)) ?? null;
    this.lastFlushAt = options.now();
  }

  start(): void {
    void this.tick();
    this.interval = setInterval(() => void this.tick(), TICK_MS).unref();
  }

  /** Keeps what wasn't sent for the next launch. Synchronous, for the process's last moment. */
  stop(): void {
    clearInterval(this.interval);
    this.read();
    this.flush();
  }

  /** Never rejects. */
  async tick(): Promise<void> {
    this.read();
    const isOld = this.options.now() - this.lastFlushAt >= FLUSH_AGE_MS;
    if (isOld || this.buffer.length >= FLUSH_COUNT) this.flush();
    else if (this.buffer.length === 0) this.storeCursor();
    await this.retryPending();
  }

  /** Calls that overlap share one run, so that no batch is offered twice. */
  retryPending(): Promise<void> {
    this.uploading ??= this.uploadPending().finally(() => {
      this.uploading = null;
    });
    return this.uploading;
  }

  /** Every line of this launch, whatever its level, at once and only once. Never rejects. */
  async shipCrashSnapshot(): Promise<void> {
    const { log, homeDir } = this.options;
    try {
      const isOfThisLaunch = (line: string) => line.includes(`"sessionId":"${log.sessionId}"`);
      const lines = (await readFile(log.path(), "utf8")).split("\n").filter(isOfThisLaunch);
      // There can be megabytes of them. Each upload lets the windows and the stores' traffic go on.
      for (const some of chunk(lines, MAX_BATCH_ENTRIES)) {
        for (const body of packLogBatches(parseLogLines(some.join("\n")), homeDir)) await this.upload(body);
      }
    } catch (error) {
      log.warn("[log-shipper] crash snapshot failed:", errorMessage(error));
    }
  }

  private read(): void {
    try {
      const read = readNewLogLines(this.options.log.path(), this.cursor);
      if (!read) return;
      this.buffer = this.buffer.concat(read.lines.filter(({ level }) => level === "error" || level === "warn"));
      this.cursor = read.nextCursor;
    } catch (error) {
      this.options.log.warn("[log-shipper] failed to read the log:", error);
    }
  }

  private flush(): void {
    for (const body of packLogBatches(this.buffer.splice(0), this.options.homeDir)) {
      this.lastFlushAt = this.options.now();
      try {
        this.pending.store(body);
      } catch (error) {
        this.options.log.warn("[log-shipper] failed to persist pending batch:", error);
        void this.upload(body);
      }
    }
    this.storeCursor();
  }

  private storeCursor(): void {
    const cursor = JSON.stringify(this.cursor);
    if (!this.cursor || cursor === this.storedCursor) return;
    try {
      writeFileSync(this.options.paths.logShipperCursorPath, cursor);
      this.storedCursor = cursor;
    } catch (error) {
      this.options.log.warn("[log-shipper] failed to persist cursor:", error);
    }
  }

  private async uploadPending(): Promise<void> {
    if (this.options.now() < this.backoffEnd) return;
    for (const path of this.pending.paths()) {
      // A file that can't be read or removed right now has its next chance at the next tick.
      const body = await readFile(path).catch(() => null);
      if (!body) continue;
      if (!(await this.upload(body))) {
        this.backoffEnd = this.options.now() + backoffMs(++this.failures, BACKOFF);
        return;
      }
      this.failures = 0;
      await rm(path, { force: true }).catch(() => {});
    }
  }

  /** True when the batch needs no further try. Failures are info lines: as warnings they would fill the queue. */
  private async upload(body: Buffer): Promise<boolean> {
    const { endpoint, apiKey, fetch, log } = this.options;
    try {
      const response = await fetch(endpoint, {
        method: "POST",
        headers: { "Content-Type": "application/json", "Content-Encoding": "gzip", "X-Korvane-Client-Key": apiKey },
        body: new Uint8Array(body),
        signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
      });
      await response.body?.cancel();
      if (!isRefusedForGood(response.status)) return response.ok;
      log.info("[log-shipper] batch refused and dropped", { status: response.status });
      return true;
    } catch (error) {
      log.info("[log-shipper] upload failed:", errorMessage(error));
      return false;
    }
  }
}
