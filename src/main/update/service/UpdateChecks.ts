/*
 * Asks the feed client for updates, on a timer and on a user's request, and lets callers share a
 * running check instead of starting a second. A check opens an attempt in the shared status,
 * records its start and awaits the client under a watchdog. Its promise tells that the check ended
 * or failed, while the feed's answer comes through the client's events, which a manual check also
 * listens to. A download or an installation under way keeps new checks from starting.
 */
import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { ManualUpdateCheckResult } from "#shared/update/updateRecords.ts";
import type { FeedClient } from "../feed/FeedClient.ts";
import { logUpdaterFailure } from "../feed/updateErrors.ts";
import { validateUpdateManifest } from "../feed/updateManifest.ts";
import type { CheckTrigger, UpdateStatus } from "./UpdateStatus.ts";
import { UPDATE_CHECK_WATCHDOG_MS, withUpdateWatchdog } from "./withUpdateWatchdog.ts";

const FIRST_POLL_MS = 3_000;
const POLL_INTERVAL_MS = 60 * 60_000;
const MANUAL_TIMEOUT_MS = 15_000;

/** Asks the feed: by itself, and when the user wants to know. What it answers arrives as the client's events. */
export class UpdateChecks {
  startedAt = 0;
  /**
   * Replaced with each check. It counts a failure once, so the error event and the rejection may
   * both reach it.
   */
  recordFailure: (error: unknown) => void = () => {};
  private inFlight: Promise<void> | null = null;

  constructor(
    private readonly client: FeedClient,
    private readonly status: UpdateStatus,
    /** While true, another version must not get between. */
    private readonly isInstalling: () => boolean,
    private readonly log: Logger,
  ) {}

  /** Returns the function that stops it. */
  startPolling(): () => void {
    const poll = () =>
      void this.check("poll").catch((error) => logUpdaterFailure(this.log, "checkForUpdates failed", error));
    // Polls at 3 s, 3,603 s, 7,203 s and so on. The variable is reassigned so that the stop
    // function clears whichever timer is current, as Node's clearTimeout also ends an interval.
    let timer: NodeJS.Timeout = setTimeout(() => {
      poll();
      timer = setInterval(poll, POLL_INTERVAL_MS);
    }, FIRST_POLL_MS);
    return () => clearTimeout(timer);
  }

  async check(trigger: CheckTrigger): Promise<void> {
    const { status, log } = this;
    if (this.isBusy()) return log.info("[updater] skip check: update download or installation is in progress");
    if (this.inFlight) {
      log.info("[updater] reuse in-flight update check");
      if (trigger === "manual") status.joinCheck();
      return this.inFlight;
    }
    const running = this.ask(trigger);
    this.inFlight = running;
    status.tell();
    try {
      await running;
    } finally {
      // Reached on failure too. Otherwise later callers would keep getting the rejected promise.
      this.inFlight = null;
      status.endCheck();
    }
  }

  /** For the user, who waits for the answer. */
  async checkManually(): Promise<ManualUpdateCheckResult> {
    if (this.isBusy()) return { status: "busy" };
    const { client, status } = this;
    status.forgetAnnouncement();
    const { recorder, machine } = status.parts;
    // The first of event, rejection and timeout gives the answer. A timeout ends just the waiting:
    // the check itself goes on and can still change the status.
    return new Promise((resolve) => {
      const answer = (result: ManualUpdateCheckResult) => {
        clearTimeout(timer);
        client.off("update-available", onAvailable).off("update-not-available", onNone).off("error", onError);
        resolve(result);
      };
      const onAvailable = (info: unknown) => {
        const verdict = validateUpdateManifest(info, machine);
        if (verdict.success) answer({ status: "available", version: verdict.manifest.version });
        else answer({ status: "error", message: "The update information is invalid" });
      };
      const onNone = () => answer({ status: "not-available" });
      const onError = (error: unknown) => answer({ status: "error", message: errorMessage(error) });
      // Exists before the listeners are attached, because `answer` clears it.
      const timer = setTimeout(() => {
        answer({ status: "error", message: "Update check timed out" });
        // The duration counts from the start of the check, which may be a poll the user joined:
        // joined after 5 s, it reads about 20,000 ms.
        recorder.checkResult("error", {
          ...status.facts(),
          attemptId: `${status.ids.attemptId}:manual_feedback_timeout`,
          trigger: "manual",
          message: "timeout",
          errorCategory: "unknown",
          durationMs: status.parts.now() - this.startedAt,
        });
      }, MANUAL_TIMEOUT_MS);
      client.on("update-available", onAvailable).on("update-not-available", onNone).on("error", onError);
      this.check("manual").catch(onError);
    });
  }

  private isBusy(): boolean {
    return this.status.isDownloading || this.isInstalling();
  }

  private async ask(trigger: CheckTrigger): Promise<void> {
    const { status, client } = this;
    const { recorder, now } = status.parts;
    this.startedAt = now();
    status.beginCheck(trigger);
    const recordFailure = status.failureRecorder("check");
    this.recordFailure = recordFailure;
    const attemptId = status.ensureAttemptId();
    const version = status.announcedVersion ?? status.downloaded?.version;
    const started = { phase: "check", status: "started", outcome: "started" };
    recorder.stage("check", "UPDATE_CHECK_STARTED", { ...status.facts(), ...started, trigger, version });

    const asked = client.checkForUpdates().catch((error) => {
      recordFailure(error);
      throw error;
    });
    // The attempt id was taken at the start, so the record names this check even if the status has
    // dropped the id since. Windows see a failure only if a mandatory update is pending.
    await withUpdateWatchdog(asked, UPDATE_CHECK_WATCHDOG_MS, () => {
      recorder.unconfirmed("check", { ...status.facts(), attemptId, trigger: status.trigger });
      const version = status.mandatoryVersion;
      if (version) status.fail({ code: "network", mandatory: true, diagnosticId: attemptId, version });
    });
  }
}
