/*
 * Takes a downloaded update to the point where the application quits for its installer. Where
 * there is a native preparer, staging comes first; then, under draft protection, a marker is
 * written, the attempt recorded, a helper or a notice started and the reports flushed, and only
 * after that is the quit requested. The flags in `status.installation` show how far this has come,
 * and a failure takes them back. A timer deals with a process that is still alive long after the
 * request.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { Platform, Shell } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import { mainCommonTexts } from "#shared/i18n/mainTexts.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";
import type { UpdateInstallReason } from "#shared/update/updateRecords.ts";
import type { DraftProtections } from "../../app/lifecycle/draftProtections.ts";
import type { FeedClient } from "../feed/FeedClient.ts";
import type { PendingUpdateFile, PendingUpdateMarker } from "../journal/PendingUpdateFile.ts";
import type { UpdateDownloads } from "../service/UpdateDownloads.ts";
import type { UpdateStatus } from "../service/UpdateStatus.ts";
import { UPDATE_WATCHDOG_MS, withUpdateWatchdog } from "../service/withUpdateWatchdog.ts";
import type { NativeUpdatePreparer } from "./NativeUpdatePreparer.ts";
import type { WindowsUpdateHelper } from "./WindowsUpdateHelper.ts";

const NOTICE_HEAD_START_MS = 200;
/**
 * Linux has no entry, so its failure is reported without a reason.
 */
const STILL_RUNNING_REASONS: Partial<Record<Platform, UpdateInstallReason>> = {
  darwin: "restart-required",
  win32: "handoff-pending",
};

export interface UpdateInstallerParts {
  shell: Shell;
  client: FeedClient;
  status: UpdateStatus;
  downloads: UpdateDownloads;
  pendingUpdate: PendingUpdateFile;
  helper: WindowsUpdateHelper;
  /** On macOS only. */
  native: NativeUpdatePreparer | null;
  withDraftSaveProtectionForUpdate: DraftProtections["withDraftSaveProtectionForUpdate"];
  hasMainWindow(): boolean;
  flushReports(): Promise<unknown>;
  exitInOrder(): Promise<never>;
}

/** An installation that couldn't begin, and why trying again at once won't help. */
export class InstallRefused extends Error {
  override readonly name = "InstallRefused";

  /**
   * With "install" the attempt was turned away at once; with "unconfirmed" the wait ran out
   * without an answer.
   */
  constructor(
    message: string,
    readonly code: "install" | "unconfirmed",
    readonly reason: UpdateInstallReason,
  ) {
    super(message);
  }
}

/** Hands the application over to the installer, and leaves word for the next launch, which judges the outcome. */
export class UpdateInstaller {
  constructor(private readonly parts: UpdateInstallerParts) {}

  /** Resolves once the installer has taken over. A second call while one runs does nothing. */
  async install(): Promise<void> {
    const { status, withDraftSaveProtectionForUpdate } = this.parts;
    // Nothing is awaited between this check and `begin`, so two calls in quick succession can't
    // both get past it.
    if (status.installation.isBegun) return;
    status.installation.begin();
    // One id runs through the marker and the records of this attempt, so they can be matched
    // later.
    const attemptId = status.ids.attemptId ?? randomUUID();
    try {
      await this.prepareNatively(attemptId);
      // Native staging is finished by now, so draft protection doesn't have to last through that
      // wait.
      await withDraftSaveProtectionForUpdate(() => this.handOver(attemptId));
    } catch (error) {
      // Without this, the check at the top would silently swallow the next attempt.
      status.installation.giveUp();
      throw error;
    }
  }

  private async prepareNatively(attemptId: string): Promise<void> {
    const { native, downloads, status } = this.parts;
    if (!native) return;
    if (downloads.isActive()) {
      // The end was reported, but the call hangs: only a new start gets rid of it.
      const reason = status.isDownloading ? "busy" : "restart-required";
      throw new InstallRefused("An update download is still in progress", "install", reason);
    }
    if (!status.downloaded) throw new Error("No downloaded update to install");
    let timedOut = false;
    try {
      // The flag tells a time limit from a failure of the staging itself, which is passed on
      // unchanged. Running out of time doesn't cancel the staging: the preparer stays in "running"
      // until an event arrives, and another call for the same version joins that work.
      await withUpdateWatchdog(native.prepare(status.downloaded.version), UPDATE_WATCHDOG_MS, () => {
        timedOut = true;
        status.parts.recorder.unconfirmed("install", this.facts(attemptId));
      });
    } catch (error) {
      if (!timedOut) throw error;
      throw new InstallRefused("Native update preparation timed out", "unconfirmed", "restart-required");
    }
  }

  private async handOver(attemptId: string): Promise<void> {
    const { client, status, native, shell, pendingUpdate, flushReports } = this.parts;
    const { recorder } = status.parts;
    const marker = status.downloaded ? this.createMarker(attemptId, status.downloaded) : null;
    // Written before anything can end the process. If writing fails, the installation stops here,
    // with no quit requested.
    if (marker) await pendingUpdate.write(marker);
    const facts = { ...this.facts(attemptId), expectedVersion: marker?.expectedVersion, attempt: marker?.attempt ?? 1 };
    recorder.note("warn", "install_triggered", facts);
    recorder.stage("install", "INSTALL_TRIGGERED", facts);
    const phase = native ? "squirrel_stage" : "nsis_handoff";
    const started = { phase, status: "started", outcome: "started" };
    recorder.stage("platform_handoff", "UPDATE_PLATFORM_HANDOFF", { ...facts, ...started });

    // The helper gets the marker just written, so without a downloaded update it isn't started.
    // The notice is only the substitute for a helper that isn't there.
    const helperIsReady = shell.platform === "win32" && marker !== null && (await this.startHelper(marker));
    const closeNotice = helperIsReady ? () => {} : await this.warnOfSilence();
    // Awaited here because the process may not live long enough to send them after the next call.
    await flushReports();
    // Set ahead of the call, so that whatever the call sets off already finds the flag.
    status.installation.beginQuit();
    try {
      if (native) native.install();
      else client.quitAndInstall();
    } catch (error) {
      // Only the quit is taken back here; the error thrown below makes `install` give up the rest.
      status.installation.giveUpQuit();
      closeNotice();
      recorder.failure("install", "UPDATE_INSTALL_FAILED", facts, { error });
      throw error;
    }
    // A return without an error doesn't prove that the application will quit. `unref` keeps this
    // timer from holding the process open by itself.
    setTimeout(() => this.onStillRunning(attemptId, closeNotice), UPDATE_WATCHDOG_MS).unref();
  }

  private createMarker(attemptId: string, { version, mandatory }: { version: string; mandatory: boolean }) {
    const { status, pendingUpdate } = this.parts;
    const { currentVersion, channel, machine, now } = status.parts;
    // Has to be read before `handOver` writes the new marker. An earlier marker with attempt 2
    // makes this one attempt 3 and hands on its `firstAttemptAt`; without one, this is attempt 1
    // and starts at the present time.
    const previous = pendingUpdate.read();
    const installTriggeredAt = new Date(now()).toISOString();
    // In `phaseTimestamps` the spread comes first, so times of earlier phases are kept while
    // `installTriggeredAt` is replaced.
    const marker: PendingUpdateMarker = {
      expectedVersion: version,
      currentVersion,
      mandatory,
      attempt: (previous?.attempt ?? 0) + 1,
      channel,
      firstAttemptAt: previous?.firstAttemptAt ?? installTriggeredAt,
      attemptId,
      ...status.release,
      platform: machine.platform,
      arch: machine.arch,
      diagnosticSchemaVersion: 1,
      installTriggeredAt,
      phaseTimestamps: { ...previous?.phaseTimestamps, installTriggeredAt },
      updateSessionId: status.ids.updateSessionId,
      helperNonce: randomBytes(32).toString("hex"),
    };
    return marker;
  }

  /** The installation goes on without a helper, too. */
  private async startHelper(marker: PendingUpdateMarker): Promise<boolean> {
    const { helper, shell, status } = this.parts;
    const { recorder, getDownloadLinks } = status.parts;
    const facts = this.facts(marker.attemptId);
    try {
      const order = { marker, resourcesDir: shell.app.path("resources"), links: getDownloadLinks() };
      // An answer of false and a throw are both recorded and both end in `false`, which makes
      // `handOver` turn to the notice.
      if (await helper.launch(order)) return true;
      const message = "Windows update helper did not confirm readiness before handoff";
      recorder.helperUnavailable({ ...facts, message });
    } catch (error) {
      recorder.helperUnavailable({ ...facts, message: errorMessage(error) }, error);
    }
    return false;
  }

  /** On Windows the application would vanish without a word for a minute or two. */
  private async warnOfSilence(): Promise<() => void> {
    const { shell, status } = this.parts;
    const { notifications, app, platform } = shell;
    // The empty function lets the caller close the notice without asking whether there is one.
    if (platform !== "win32" || !status.downloaded?.mandatory || !notifications.isSupported()) return () => {};
    const body = mainCommonTexts[normalizeUiLanguage(app.systemLocale())].installingUpdateWarning;
    const notice = notifications.show({ title: "Korvane", body, silent: true });
    // Gives the notice time to appear before the quit begins.
    await sleep(NOTICE_HEAD_START_MS);
    return () => notice.close();
  }

  private onStillRunning(attemptId: string, closeNotice: () => void): void {
    const { status, shell, hasMainWindow, flushReports, exitInOrder } = this.parts;
    const { platform, app } = shell;
    const mandatory = status.downloaded?.mandatory ?? false;
    // macOS keeps both flags, as the native preparer refuses a second installation once the first
    // call has returned. Windows takes back only the quit, since the installer may still be
    // waiting. Linux takes back both, so the user can try again.
    if (platform !== "darwin") status.installation.giveUpQuit();
    if (platform === "linux") status.installation.giveUp();
    closeNotice();
    status.parts.recorder.unconfirmed("install", this.facts(attemptId));
    // The installer waits for this process to be gone.
    if (platform === "win32" && mandatory) return void flushReports().finally(exitInOrder);
    // Without a main window, macOS is asked to quit once more and no failure is shown. With one,
    // the user is told that a restart is required.
    if (platform === "darwin" && !hasMainWindow()) return void app.quit();
    const reason = STILL_RUNNING_REASONS[platform];
    const version = status.downloaded?.version;
    status.fail({ mandatory, code: "unconfirmed", stage: "install", diagnosticId: attemptId, version, reason });
  }

  private facts(attemptId: string | undefined) {
    const { status } = this.parts;
    // With nothing downloaded, the records say "unknown" and not mandatory.
    const { version = "unknown", mandatory = false } = status.downloaded ?? {};
    return { ...status.facts(), attemptId, version, mandatory };
  }
}
