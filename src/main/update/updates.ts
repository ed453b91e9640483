/*
 * Wires the updater's parts together for the main process and answers what start-up, shutdown and
 * the pages ask of it. One status object is built with the class, so that pages can read a
 * snapshot before a feed client exists; the checks, the downloads and the installer later work on
 * that same object. A pending update is judged first, while start-up can still be held. Once a
 * page reports that it is served, the running version is confirmed and the database copies left by
 * the update are dropped.
 */
import { join } from "node:path";
import { dropCopies } from "@korvane/db";
import { type AppContext, check } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { AppWindow, Shell } from "@korvane/shell";
import { once } from "es-toolkit";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { StartState } from "#shared/update/updateRecords.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { DraftProtections } from "../app/lifecycle/draftProtections.ts";
import type { BroadcastToWindows } from "../app/pageEvents.ts";
import type { UserDataPaths } from "../app/userDataPaths.ts";
import { FeedClient } from "./feed/FeedClient.ts";
import { feedUrlFor, noteFeed, updaterCacheDirName } from "./feed/followFeed.ts";
import { logUpdaterFailure } from "./feed/updateErrors.ts";
import { createInstallation } from "./install/createInstallation.ts";
import { NativeUpdatePreparer } from "./install/NativeUpdatePreparer.ts";
import { ReleaseFolder } from "./install/ReleaseFolder.ts";
import { UpdateInstaller } from "./install/UpdateInstaller.ts";
import { FAILED_VERSION_VARIABLE } from "./install/VersionTrial.ts";
import { WindowsUpdateHelper } from "./install/WindowsUpdateHelper.ts";
import { exportUpdateDiagnostics } from "./journal/exportUpdateDiagnostics.ts";
import { PendingUpdateFile } from "./journal/PendingUpdateFile.ts";
import { UpdateJournal } from "./journal/UpdateJournal.ts";
import { UpdateRecorder } from "./journal/UpdateRecorder.ts";
import { UpdateChecks } from "./service/UpdateChecks.ts";
import { UpdateDownloads } from "./service/UpdateDownloads.ts";
import { UpdaterService } from "./service/UpdaterService.ts";
import { UpdateStatus } from "./service/UpdateStatus.ts";
import { getUpdateDownloadLinks } from "./start/downloadLinks.ts";
import { presentUpdateRecoveryDialog } from "./start/presentUpdateRecoveryDialog.ts";
import { verifyPendingUpdate } from "./start/verifyPendingUpdate.ts";
import { updateDialogTexts } from "./updateDialogTexts.ts";

export interface UpdatesParts {
  shell: Shell;
  settings: Pick<ServiceSettings, "updateFeed" | "website" | "releases">;
  paths: Pick<UserDataPaths, "userDataDir" | "pendingUpdatePath" | "dbPath" | "korvaneHome">;
  /**
   * Written to as well as read: tellOfFailedVersion deletes its variable from this very object.
   */
  env: NodeJS.ProcessEnv;
  arch: string;
  log: Logger;
  reporter: FailureReporter;
  broadcast: BroadcastToWindows;
  /**
   * May give null, in which case only the copies of the database at dbPath are dropped after an
   * update.
   */
  getAppContext(): AppContext | null;
  flushReports(): Promise<unknown>;
  /** Ends the process at once, without a shutdown, in a way that the next launch doesn't take for a crash. */
  exitInOrder(): Promise<never>;
  fetch: typeof fetch;
  now(): number;
}

/**
 * Handed over only when the updater is registered, not to the constructor. Where no updater runs,
 * the registry is the one part of it that is used.
 */
interface UpdaterStart {
  ipcRegistry: IpcRegistry;
  withDraftSaveProtectionForUpdate: DraftProtections["withDraftSaveProtectionForUpdate"];
  hasMainWindow(): boolean;
}

/**
 * The answer to a download or an install where no updater runs, so that the page gets a status to
 * show instead of an error.
 */
const UNAVAILABLE = { status: "unavailable" } as const;

/** What start-up and the shutdown ask of the updater. */
export class Updates {
  /** Where this release lies, when it is one that can be exchanged. */
  readonly releaseFolder: ReleaseFolder | undefined;
  private readonly recorder: UpdateRecorder;
  private readonly pendingUpdate: PendingUpdateFile;
  private readonly helper: WindowsUpdateHelper;
  private readonly status: UpdateStatus;
  /** This version works. The one before it is of no more use. */
  private readonly proveVersion = once(async () => this.releaseFolder?.confirm());

  constructor(private readonly parts: UpdatesParts) {
    const { shell, paths, arch, settings, log, reporter, broadcast, now } = parts;
    const { app, platform } = shell;
    const machine = { platform, arch };
    // Everywhere else releaseFolder stays undefined, and the optional calls on it fall back: no
    // failed version, nothing to confirm, and never on trial.
    const isRelease = platform === "linux" && app.isPackaged;
    this.releaseFolder = isRelease ? ReleaseFolder.around(app.path("app")) : undefined;
    this.recorder = new UpdateRecorder(new UpdateJournal(paths.userDataDir, log, now), log, reporter);
    this.pendingUpdate = new PendingUpdateFile(paths.pendingUpdatePath, this.recorder);
    this.helper = new WindowsUpdateHelper(paths.userDataDir);
    this.status = new UpdateStatus({
      currentVersion: app.version,
      channel: RELEASE_CHANNEL,
      machine,
      recorder: this.recorder,
      broadcast,
      // Worked out at each call, from the settings as they are then.
      getDownloadLinks: () => getUpdateDownloadLinks(RELEASE_CHANNEL, settings, machine),
      now,
    });
  }

  /**
   * Before the database opens: finds out whether the last launch's update was installed, and holds start-up with a
   * dialog when a mandatory one was not. True when the user wants to try again.
   */
  async verifyPendingUpdate(): Promise<{ pendingImmediateUpdateCheck: boolean }> {
    const { pendingUpdate, helper, recorder, status } = this;
    const { shell, log, exitInOrder, now } = this.parts;
    // Taken from the status, so that the verdict is about the same version and machine that the
    // pages are shown.
    const { machine, currentVersion: runningVersion, getDownloadLinks } = status.parts;
    const verdict = await verifyPendingUpdate({ pendingUpdate, helper, recorder, machine, runningVersion, now });
    if (verdict.tag !== "failed") return { pendingImmediateUpdateCheck: false };
    const { mandatory, expectedVersion } = verdict.marker;
    // Two failures don't hold start-up: that of an optional update, and that of a mandatory one
    // which this release folder already knows as failed. If the marker expects 2.1.0 and
    // failedVersion is 2.1.0, start-up goes on; if the marker expects 2.2.0, the dialog comes up.
    // Without a release folder, only the mandatory flag decides.
    if (!mandatory || expectedVersion === this.releaseFolder?.failedVersion) {
      // The matter is settled here, so the marker must not be left for the next launch to judge
      // again.
      pendingUpdate.clear();
      return { pendingImmediateUpdateCheck: false };
    }
    const missed = { ...verdict, links: getDownloadLinks() };
    // Start-up stands still until the dialog returns. The marker isn't cleared here: the dialog is
    // handed the file, along with the means to end the process.
    await presentUpdateRecoveryDialog(missed, { shell, pendingUpdate, recorder, log, exitInOrder });
    return { pendingImmediateUpdateCheck: true };
  }

  /** Tells, once, that the last update has failed and this version has taken its place again. */
  async tellOfFailedVersion(): Promise<void> {
    const { env, shell } = this.parts;
    const { app, dialogs } = shell;
    const version = env[FAILED_VERSION_VARIABLE];
    if (!version) return;
    // Deleted before the dialog is awaited, so a second call finds nothing, even while the first
    // message is still open or after it has failed to show.
    delete env[FAILED_VERSION_VARIABLE];
    const t = updateDialogTexts(app.systemLocale());
    await dialogs.message({
      type: "warning",
      title: t("title"),
      message: t("failedVersion", { version }),
      detail: t("wentBack", { version: app.version }),
      buttons: [t("continue")],
      defaultId: 0,
      cancelId: 0,
    });
  }

  /** Pages ask for the snapshot and tell how far they are as soon as they load, long before the updater starts. */
  registerEarlyIpc(ipcRegistry: IpcRegistry): void {
    ipcRegistry
      .handle("update:get-snapshot", () => this.status.snapshot())
      .on("update:start-state", (_sender, given) => {
        // The value comes from a page, so it is checked before use. One that doesn't fit is
        // dropped without an answer, as nobody waits for a reply on this channel.
        const state = check(StartState, given);
        if (state.ok) void this.followStart(state.value);
      })
      .handle("update:is-on-trial", () => this.releaseFolder?.isOnTrial ?? false);
  }

  /**
   * Each valid state goes to the launcher, but only "served" goes on to the clean-up. Pages may
   * report it repeatedly: proveVersion confirms once and hands later callers the same promise,
   * even a rejected one, whereas the copies are dropped each time, for the company served at that
   * report.
   */
  private async followStart(state: StartState): Promise<void> {
    const { shell, getAppContext, log } = this.parts;
    shell.app.tellLauncher(state);
    if (state !== "served") return;
    // Another company may be on by the time that the version has been proved.
    const served = getAppContext();
    // What is left behind costs only space as far as this method is concerned: a failure is logged
    // and goes no further, which matters because the caller doesn't await it.
    const tell = (error: unknown) => log.warn("[updater] what the last update has left could not be removed:", error);
    // Each without the other: the release's folder may be somebody else's.
    await this.proveVersion().catch(tell);
    // Reached even if confirming failed, since that rejection was caught above. Dropping is
    // synchronous, so its errors need a try of their own.
    try {
      this.dropCopiesOfData(served);
    } catch (error) {
      tell(error);
    }
  }

  /** Of another company's they go when that is served. */
  private dropCopiesOfData(context: AppContext | null): void {
    const { paths } = this.parts;
    dropCopies(paths.dbPath);
    // Without a context there is no account or company to build a path from; the database above
    // needs neither.
    if (!context) return;
    // For account "a1" and company "c7" this is accounts/a1/companies/c7 under korvaneHome, and
    // the copies of both databases in it go.
    const company = join(paths.korvaneHome, "accounts", context.accountId, "companies", context.companyId);
    for (const name of ["store.sqlite", "checkpoints.sqlite"]) dropCopies(join(company, name));
  }

  /** Only a release updates itself, and only where it is told a feed. */
  registerAutoUpdater(start: UpdaterStart): { triggerImmediateCheck?: () => void } {
    const { shell, settings } = this.parts;
    if (shell.app.isPackaged && settings.updateFeed.configured) return this.startAutoUpdater(start);
    // Quitting and exporting diagnostics work without an updater. The other channels answer with a
    // fixed status and touch no feed.
    start.ipcRegistry
      .handle("update:quit", () => shell.app.quit())
      .handle("update:export-diagnostics", ({ window }) => this.exportDiagnostics(window))
      .handle("update:download", () => UNAVAILABLE)
      .handle("update:install", () => UNAVAILABLE)
      .handle("update:check", () => ({ status: "not-available" as const }));
    // Without the trigger, so a caller has to test for it before asking for an immediate check.
    return {};
  }

  /** True once the quit that installs an update has begun. */
  isUpdateQuitStarted(): boolean {
    // Read from the shared status, so it can be asked at shutdown even if the updater was never
    // started.
    return this.status.installation.isQuitting;
  }

  /** A mandatory update that was announced, but neither shown nor installed. */
  getPendingMandatoryUpdateNotice(): { version: string; updateSessionId?: string } | null {
    return this.status.getPendingMandatoryNotice();
  }

  /**
   * Builds the client first, then the checks and downloads on top of it, then the installer and
   * the service that use them all. It has to run once at most, because it registers channels and
   * starts polling.
   */
  private startAutoUpdater(start: UpdaterStart): { triggerImmediateCheck(): void } {
    const { status, pendingUpdate, helper, releaseFolder } = this;
    const { shell, settings, paths, env, log, flushReports, exitInOrder, fetch, now } = this.parts;
    const { ipcRegistry, withDraftSaveProtectionForUpdate, hasMainWindow } = start;
    const { machine, currentVersion } = status.parts;
    const feedUrl = feedUrlFor(RELEASE_CHANNEL, settings);
    if (shell.platform !== "win32") noteFeed(paths.userDataDir, feedUrl, RELEASE_CHANNEL);
    // An empty XDG_CACHE_HOME counts as unset: with the home folder /home/x, the cache then lies
    // under /home/x/.cache.
    const client = new FeedClient({
      feedUrl,
      machine,
      currentVersion,
      // Asked for when needed, not copied at start. Undefined where there is no release folder.
      getFailedVersion: () => releaseFolder?.failedVersion,
      cacheDir: join(
        env.XDG_CACHE_HOME || join(shell.app.path("home"), ".cache"),
        updaterCacheDirName(RELEASE_CHANNEL),
      ),
      installation: createInstallation(shell.platform, shell.app, releaseFolder),
      fetch,
      now,
    });
    // Falsy on platforms other than macOS, hence the optional call below.
    const native = shell.macOnly && new NativeUpdatePreparer(shell.macOnly.updater);
    // Both are looked at, because the native updater can have an update pending before the
    // installation has begun here. It is a function so that checks and downloads see the state of
    // the moment.
    const isInstalling = () => status.installation.isBegun || (native?.isPending() ?? false);
    const checks = new UpdateChecks(client, status, isInstalling, log);
    const downloads = new UpdateDownloads(client, status, isInstalling, log);
    // The service and the installer must share these instances of client, status and downloads; a
    // second set would not know what the first is doing.
    const service = new UpdaterService({
      client,
      status,
      checks,
      downloads,
      native,
      installer: new UpdateInstaller({
        shell,
        client,
        status,
        downloads,
        pendingUpdate,
        helper,
        native,
        withDraftSaveProtectionForUpdate,
        hasMainWindow,
        flushReports,
        exitInOrder,
      }),
      withDraftSaveProtectionForUpdate,
      exportDiagnostics: (parent) => this.exportDiagnostics(parent),
      quit: () => shell.app.quit(),
      log,
    });
    service.register(ipcRegistry);
    // Polling starts here, after the channels are registered. What startPolling returns goes to
    // the registry as a clean-up, so that polling ends along with the channels.
    ipcRegistry.addCleanup(checks.startPolling());
    return {
      // Counts as a check the user asked for. The caller gets no promise back, so a failure has to
      // be caught and logged here.
      triggerImmediateCheck: () =>
        void checks.check("manual").catch((error) => logUpdaterFailure(log, "immediate check failed", error)),
    };
  }

  /**
   * Serves the page's request with and without a running updater. The journal is the recorder's
   * own, so the export holds what was recorded in this run too.
   */
  private exportDiagnostics(parent: AppWindow) {
    const { pendingUpdate, helper, recorder } = this;
    const { shell, arch, now } = this.parts;
    const { journal } = recorder;
    return exportUpdateDiagnostics(
      { shell, channel: RELEASE_CHANNEL, arch, journal, pendingUpdate, helper, now },
      parent,
    );
  }
}
