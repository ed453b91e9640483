/*
 * Runs the client's downloads and keeps what belongs to one run, such as its watchdog, failure
 * recorder and journal position, in a single record. Starting marks the shared status as
 * downloading, progress events push the watchdog back, and the run's end clears the mark. The
 * latest record stays after its run has ended, so the status, not the record, tells whether a
 * download is running. Giving up doesn't stop the client, which is why its open calls are counted
 * separately.
 */
import type { Logger } from "#shared/logging/Logger.ts";
import type { UpdateDownloadProgress } from "#shared/update/updateRecords.ts";
import type { FeedClient } from "../feed/FeedClient.ts";
import type { UpdateStatus } from "./UpdateStatus.ts";
import { UPDATE_DOWNLOAD_WATCHDOG_MS } from "./withUpdateWatchdog.ts";

const JOURNAL_INTERVAL_MS = 15_000;

interface Download {
  /**
   * Null when no offer was announced at the start.
   */
  version: string | null;
  startedAt: number;
  done: Promise<void>;
  watchdog: NodeJS.Timeout;
  recordFailure(error: unknown): void;
  journaled: { decile: number; at: number };
}

/** Gets the offered release, one download at a time, and gives up one that has fallen silent. */
export class UpdateDownloads {
  private current: Download | null = null;
  /**
   * Can exceed one, when a new download starts while a given-up one hasn't settled.
   */
  private callsInFlight = 0;

  constructor(
    private readonly client: FeedClient,
    private readonly status: UpdateStatus,
    /** While true, another version must not get between. */
    private readonly isInstalling: () => boolean,
    private readonly log: Logger,
  ) {}

  /** Whether the client still works on one, also after its end was reported. */
  isActive(): boolean {
    return this.callsInFlight > 0;
  }

  /** The version that the running download is for. Another one's late arrival doesn't count. */
  get expectedVersion(): string | null {
    return (this.status.isDownloading && this.current?.version) || null;
  }

  get startedAt(): number | undefined {
    return this.current?.startedAt;
  }

  recordFailure(error: unknown): void {
    this.current?.recordFailure(error);
  }

  start(): Promise<void> {
    const { status, log } = this;
    if (this.isInstalling()) return Promise.reject(new Error("An update is being prepared for installation"));
    // Both conditions matter: `current` outlives its run, and a given-up download must not keep a
    // new one from starting.
    if (this.current && status.isDownloading) {
      log.info("[updater] reuse in-flight update download");
      return this.current.done;
    }
    const { recorder, now } = status.parts;
    const version = status.announcedVersion;
    status.beginDownload();
    const recordFailure = status.failureRecorder("download");
    const started = { phase: "artifact_download", status: "started", outcome: "started" };
    recorder.stage("download", "UPDATE_DOWNLOAD_STARTED", { ...status.facts(), ...started, version });

    const download: Download = {
      version,
      startedAt: now(),
      done: Promise.resolve(),
      watchdog: setTimeout(() => this.giveUp(download), UPDATE_DOWNLOAD_WATCHDOG_MS),
      recordFailure,
      journaled: { decile: -10, at: 0 },
    };
    // Set before `run`, which calls the client at once, so that progress reported during that call
    // finds its record.
    this.current = download;
    download.done = this.run(download);
    status.tell();
    return download.done;
  }

  onProgress(progress: UpdateDownloadProgress): void {
    const { status, current } = this;
    if (current) {
      // Restarts the full waiting time, so the watchdog limits the silence between two reports and
      // not the whole download.
      current.watchdog.refresh();
      if (status.isDownloading) this.journal(current, progress);
    }
    status.noteProgress(progress);
  }

  private async run(download: Download): Promise<void> {
    this.callsInFlight++;
    try {
      await this.client.downloadUpdate();
    } catch (error) {
      download.recordFailure(error);
      throw error;
    } finally {
      this.callsInFlight--;
      clearTimeout(download.watchdog);
      // A given-up run may settle after a newer one has begun, and must not end that one.
      if (this.current === download) this.status.endDownload();
    }
  }

  private giveUp(download: Download): void {
    const { status } = this;
    // The timer may fire again, since refreshing one that has already fired arms it anew. By then
    // the download is no longer running, and nothing is reported twice.
    if (this.current !== download || !status.isDownloading) return;
    status.endDownload();
    const attemptId = status.ensureAttemptId();
    const version = status.mandatoryVersion ?? download.version ?? undefined;
    status.parts.recorder.unconfirmed("download", { ...status.facts(), attemptId, version });
    status.fail({ code: "unconfirmed", mandatory: status.mandatoryVersion !== null, diagnosticId: attemptId, version });
  }

  /** At each new ten percent, or after a while without one. */
  private journal({ journaled, startedAt, version }: Download, progress: UpdateDownloadProgress): void {
    const { recorder, now } = this.status.parts;
    const { percent, transferred, total, bytesPerSecond } = progress;
    const decile = Math.min(100, Math.max(0, Math.floor(percent / 10) * 10));
    // With 40 journaled, 47 percent five seconds later is skipped and 51 is recorded at once. A
    // report without a new decile has to come 15 s or more after the last record. The start value
    // of -10 lets 0 percent through. NaN needs its own test, because comparing with it is false
    // and would let it pass.
    if (!Number.isFinite(percent) || (decile <= journaled.decile && now() - journaled.at < JOURNAL_INTERVAL_MS)) return;
    Object.assign(journaled, { decile, at: now() });
    const bytes = { transferredBytes: transferred, totalBytes: total, bytesPerSecond };
    const facts = { ...this.status.facts(), version, percent, ...bytes, durationMs: now() - startedAt };
    recorder.note("warn", "download_progress", facts);
    const step = { phase: "artifact_download", status: "recorded", outcome: "progress" };
    recorder.stage("download_progress", "UPDATE_DOWNLOAD_PROGRESS", { ...facts, ...step });
  }
}
