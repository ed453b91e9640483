/*
 * Connects the feed client's events, the pages' requests and the shared update status. The
 * constructor subscribes to the client, and `register` separately opens the commands to pages.
 * Events go through the status first, which decides what is news, and then to the journal and the
 * windows. Download and install commands answer at once, and their outcome reaches the pages later
 * through the status. Before acting, handlers ask whether a download or installation has overtaken
 * them, so a late check can't disturb it.
 */
import { isPlainObject } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type {
  ManualUpdateCheckResult,
  UpdateCommandResult,
  UpdateDiagnosticsExportResult,
  UpdateErrorCode,
} from "#shared/update/updateRecords.ts";
import type { IpcRegistry } from "../../app/IpcRegistry.ts";
import type { DraftProtections } from "../../app/lifecycle/draftProtections.ts";
import type { FeedClient, FeedWork } from "../feed/FeedClient.ts";
import { categorizeUpdateError, logUpdaterFailure, type UpdateErrorCategory } from "../feed/updateErrors.ts";
import { type UpdateManifest, validateUpdateManifest } from "../feed/updateManifest.ts";
import type { NativeUpdatePreparer } from "../install/NativeUpdatePreparer.ts";
import { InstallRefused, type UpdateInstaller } from "../install/UpdateInstaller.ts";
import type { UpdateChecks } from "./UpdateChecks.ts";
import type { UpdateDownloads } from "./UpdateDownloads.ts";
import type { UpdateStatus } from "./UpdateStatus.ts";

export interface UpdaterServiceParts {
  client: FeedClient;
  status: UpdateStatus;
  checks: UpdateChecks;
  downloads: UpdateDownloads;
  installer: UpdateInstaller;
  /** On macOS only. */
  native: NativeUpdatePreparer | null;
  withDraftSaveProtectionForUpdate: DraftProtections["withDraftSaveProtectionForUpdate"];
  exportDiagnostics(parent: AppWindow): Promise<UpdateDiagnosticsExportResult>;
  quit(): void;
  log: Logger;
}

/**
 * An undefined entry leaves the choice to `onError`, which knows whether a download was running.
 */
const CODES: Record<UpdateErrorCategory, UpdateErrorCode | undefined> = {
  network: "network",
  server: "server",
  signature: "integrity",
  unknown: undefined,
};

/** Turns what the feed client reports into the update's status, and carries out what pages ask for. */
export class UpdaterService {
  constructor(private readonly parts: UpdaterServiceParts) {
    const { client, downloads } = parts;
    client.on("update-available", (info) => this.onAvailable(info));
    client.on("update-not-available", () => this.onNotAvailable());
    client.on("update-downloaded", (manifest) => this.onDownloaded(manifest));
    client.on("download-progress", (progress) => downloads.onProgress(progress));
    client.on("error", (error, work) => this.onError(error, work));
  }

  register(ipcRegistry: IpcRegistry): void {
    ipcRegistry
      .handle("update:check", () => this.checkManually())
      .handle("update:download", (_sender, request) => this.download(request))
      .handle("update:install", (_sender, request) => this.install(request))
      .handle("update:quit", () => this.quit())
      .handle("update:export-diagnostics", ({ window }) => this.parts.exportDiagnostics(window));
  }

  private checkManually(): Promise<ManualUpdateCheckResult> {
    return this.parts.checks.checkManually();
  }

  /**
   * "accepted" means that the request was taken, not that the download succeeded. If one is
   * already running, the request joins it.
   */
  private download(request: unknown): UpdateCommandResult {
    const { downloads, log } = this.parts;
    if (this.isStale(request)) return { status: "stale-session" };
    if (this.isInstalling()) return { status: "busy" };
    downloads.start().catch((error) => log.warn("[updater] update download command failed:", errorMessage(error)));
    return { status: "accepted" };
  }

  private install(request: unknown): UpdateCommandResult {
    const { status } = this.parts;
    if (this.isStale(request)) return { status: "stale-session" };
    if (status.installation.isBegun) return { status: "busy" };
    status.showInstalling();
    // Not awaited, so that the page gets its answer now. A failed installation is caught inside
    // and shown through the status.
    void this.runInstaller();
    return { status: "accepted" };
  }

  private async runInstaller(): Promise<void> {
    const { installer, status, log } = this.parts;
    try {
      await installer.install();
    } catch (error) {
      log.warn("[updater] install handler failed:", errorMessage(error));
      // Taken from the downloaded release, because the offer loses its mandatory mark once the
      // download is complete.
      const { version, mandatory = false } = status.downloaded ?? {};
      const { diagnosticId } = status;
      status.parts.recorder.failure(
        "install_setup",
        "UPDATE_INSTALL_FAILED",
        { ...status.facts(), version },
        { error },
      );
      // A refusal brings its own code and reason. Any other error becomes "install" without a
      // reason.
      const { code, reason } =
        error instanceof InstallRefused ? error : { code: "install" as const, reason: undefined };
      status.fail({ mandatory, stage: "install", code, reason, diagnosticId, version });
    }
  }

  /**
   * Without native work this is a plain quit, and so it is when the quit for an update is already
   * under way. An installation that has begun but isn't quitting yet makes the request do nothing.
   */
  private quit(): void {
    const { native, status, downloads, quit, withDraftSaveProtectionForUpdate } = this.parts;
    // A given-up download counts too, as long as the client's call hasn't settled.
    const hasNativeWork = native && (native.isPending() || downloads.isActive());
    if (!hasNativeWork || status.installation.isQuitting) return void quit();
    if (status.installation.isBegun) return;
    // The system installs once this process has ended, so this quit is one for an update.
    status.installation.begin();
    // The state changes before the quit, so that whatever runs during the quit already sees what
    // it is for.
    const quitForUpdate = () => {
      status.installation.beginQuit();
      quit();
    };
    // Quits even when protecting the drafts fails; otherwise the installation would stay begun and
    // later requests to quit would be ignored.
    void withDraftSaveProtectionForUpdate(quitForUpdate).catch(quitForUpdate);
  }

  private onAvailable(info: Record<string, unknown>): void {
    if (this.hasMovedOn()) return;
    const { status, log, downloads } = this.parts;
    const { machine, recorder, broadcast, now } = status.parts;
    const verdict = validateUpdateManifest(info, machine);
    if (!verdict.success) return void this.refuse(info, verdict.issues);

    const { manifest, artifact } = verdict;
    const { version, mandatory = false } = manifest;
    // Comes before the records and the download below: it sets the ids that they carry and the
    // announced version that `start` reads.
    const news = status.noteOffer(manifest, artifact);
    log.info("[updater] update available:", version);
    const durationMs = now() - this.parts.checks.startedAt;
    const { trigger } = status;
    recorder.checkResult("available", { ...status.facts(), mandatory, version, trigger, durationMs });
    if (news === "new") {
      const releaseDate = typeof manifest.releaseDate === "string" ? manifest.releaseDate : undefined;
      const { updateSessionId } = status.ids;
      broadcast("update:available", { version, releaseDate, mandatory, updateSessionId });
    }
    // It waits to be installed. Somebody who asked is reminded.
    if (news === "downloaded" && trigger === "manual") status.announceDownloaded();
    // A known offer starts again as well, so a mandatory download that failed is retried when a
    // later check finds the same release.
    if (news !== "downloaded" && mandatory) {
      downloads.start().catch((error) => logUpdaterFailure(log, "mandatory update download failed", error));
    }
    // Needed even without news, because `noteOffer` changes the status without telling the
    // windows.
    status.tell();
  }

  private refuse(info: Record<string, unknown>, issues: object[]): void {
    const { status } = this.parts;
    // An unreadable flag counts as mandatory: true and the string "false" both give true, while
    // false or a missing field gives false.
    const mandatory = info.mandatory === true || ("mandatory" in info && typeof info.mandatory !== "boolean");
    const version = typeof info.version === "string" ? info.version : undefined;
    // Creates the id before the facts are gathered, so that the journal and the failure shown to
    // the user name the same attempt.
    status.ensureAttemptId();
    const message = "Update manifest does not match the supported contract";
    const facts = { ...status.facts(), version, mandatory, message, issues, status: "failed" };
    const kind = "contract_failure";
    status.parts.recorder.failure("manifest_validation", "UPDATE_MANIFEST_INVALID", facts, { kind });
    status.refuseOffer(version, mandatory);
  }

  private onNotAvailable(): void {
    if (this.hasMovedOn()) return;
    const { status, log, checks } = this.parts;
    const { recorder, now } = status.parts;
    log.info("[updater] already up to date");
    const durationMs = now() - checks.startedAt;
    // Recorded before the offer is withdrawn, which clears the attempt and session ids unless a
    // release has been downloaded.
    recorder.checkResult("not-available", { ...status.facts(), trigger: status.trigger, durationMs });
    status.withdrawOffer();
  }

  private onDownloaded(manifest: UpdateManifest): void {
    const { status, downloads, log } = this.parts;
    const { recorder, now } = status.parts;
    const { version, mandatory = false } = manifest;
    // Read before `noteDownloaded`, which ends the download and so makes the expected version
    // null.
    const { expectedVersion, startedAt } = downloads;
    // Without a running download nothing is expected, so a release that arrives after its download
    // was given up is still accepted.
    if (expectedVersion && expectedVersion !== version) {
      return void log.warn("[updater] ignore stale downloaded event:", version);
    }
    // A repeated event for the same version isn't announced again, unless a running download was
    // meant to fetch it.
    const isNews = version !== status.downloaded?.version || version === expectedVersion;
    status.noteDownloaded(manifest);
    log.info("[updater] downloaded:", version);
    // The duration stays undefined if no download was started here. The size comes from the last
    // progress report.
    const measured = { durationMs: startedAt && now() - startedAt, totalBytes: status.snapshot().progress?.total };
    recorder.downloadResult("completed", { ...status.facts(), version, mandatory, ...measured });
    if (isNews) status.announceDownloaded();
    status.tell();
  }

  private onError(error: unknown, work: FeedWork): void {
    const { status, checks, downloads, log } = this.parts;
    logUpdaterFailure(log, "error", error);
    // Comes before the early returns, so that the journal also gets failures that the windows
    // aren't told of.
    (work === "download" ? downloads : checks).recordFailure(error);
    if (work === "check" && this.hasMovedOn()) return;
    // Read before `failDownload`, which resets it.
    const wasDownloading = status.isDownloading;
    const isMandatory = status.mandatoryVersion !== null;
    status.failDownload();
    // Nobody has asked for the check of an update that they needn't have.
    if (!wasDownloading && !isMandatory) return;
    status.fail({
      code: CODES[categorizeUpdateError(error)] ?? (wasDownloading ? "download" : "unknown"),
      mandatory: isMandatory,
      diagnosticId: status.diagnosticId,
      version: status.offeredVersion,
    });
  }

  /**
   * A request that names no session passes. One that names a session is refused if the status has
   * another or none, as after an offer was withdrawn.
   */
  private isStale(request: unknown): boolean {
    const given = isPlainObject(request) ? request.updateSessionId : undefined;
    return given !== undefined && given !== this.parts.status.ids.updateSessionId;
  }

  private isInstalling(): boolean {
    return this.parts.status.installation.isBegun || this.isInstallingNatively();
  }

  /** A check may still be under way when a download begins or macOS installs. Its answer then changes nothing. */
  private hasMovedOn(): boolean {
    return this.parts.status.isDownloading || this.isInstallingNatively();
  }

  private isInstallingNatively(): boolean {
    const { native, status } = this.parts;
    // Without a native preparer this is false even when an installation has begun, so there
    // `hasMovedOn` depends on the download alone.
    return native !== null && (status.installation.isBegun || native.isPending());
  }
}
