import { randomUUID } from "node:crypto";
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
    if (status.installTriggered) return { status: "busy" };
    status.step({ type: "install-started", ...status.ids });
    void this.runInstaller();
    status.tell();
    return { status: "accepted" };
  }

  private async runInstaller(): Promise<void> {
    const { installer, status, log } = this.parts;
    try {
      await installer.install();
    } catch (error) {
      log.warn("[updater] install handler failed:", errorMessage(error));
      const { version, mandatory = false } = status.downloaded ?? {};
      const diagnosticId = status.attemptId ?? status.updateSessionId ?? undefined;
      status.parts.recorder.failure(
        "install_setup",
        "UPDATE_INSTALL_FAILED",
        { ...status.facts(), version },
        { error },
      );
      const { code, reason } =
        error instanceof InstallRefused ? error : { code: "install" as const, reason: undefined };
      status.fail({ mandatory, stage: "install", code, reason, diagnosticId, version });
    }
  }

  private quit(): void {
    const { native, status, downloads, quit, withDraftSaveProtectionForUpdate } = this.parts;
    const hasNativeWork = native && (native.isPending() || downloads.isActive());
    if (!hasNativeWork || status.quitStarted) return void quit();
    if (status.installTriggered) return;
    // The system installs once this process has ended, so this quit is one for an update.
    status.installTriggered = true;
    const quitForUpdate = () => {
      status.quitStarted = true;
      quit();
    };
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
    const isKnown = version === status.availableVersion;
    const isDownloaded = version === status.downloaded?.version;
    status.error = null;
    status.releaseRevision = manifest.releaseRevision ?? null;
    if (!isKnown && !isDownloaded) status.updateSessionId = null;
    const updateSessionId = status.updateSessionId ?? randomUUID();
    const attemptId = status.ensureAttemptId();
    status.updateSessionId = updateSessionId;
    status.artifact = artifact;
    log.info("[updater] update available:", version);
    const durationMs = now() - this.parts.checks.startedAt;
    recorder.checkResult("available", {
      ...status.facts(),
      mandatory,
      version,
      trigger: status.lastTrigger,
      durationMs,
    });
    if (isDownloaded) return void this.tellAgain(version);

    if (!isKnown) {
      status.availableVersion = version;
      status.mandatoryShown = false;
      const releaseDate = typeof manifest.releaseDate === "string" ? manifest.releaseDate : undefined;
      broadcast("update:available", { version, releaseDate, mandatory, updateSessionId });
    }
    status.step({ type: "update-available", attemptId, updateSessionId, version, mandatory });
    if (mandatory) {
      status.mandatoryVersion = version;
      downloads.start().catch((error) => logUpdaterFailure(log, "mandatory update download failed", error));
    }
    status.tell();
  }

  /** Found once more, and waiting to be installed. Somebody who asked for it is reminded. */
  private tellAgain(version: string): void {
    const { status } = this.parts;
    if (status.lastTrigger === "manual" && status.downloaded) {
      status.availableVersion = version;
      this.announceDownloaded();
    }
    status.tell();
  }

  /** A mandatory update stays one when nobody can read what it is: the pages hold on to it. */
  private refuse(info: Record<string, unknown>, issues: object[]): void {
    const { status } = this.parts;
    const { recorder } = status.parts;
    const mandatory = info.mandatory === true || ("mandatory" in info && typeof info.mandatory !== "boolean");
    const version = typeof info.version === "string" ? info.version : undefined;
    const diagnosticId = status.ensureAttemptId();
    const message = "Update manifest does not match the supported contract";
    const facts = { ...status.facts(), version, mandatory, message, issues, status: "failed" };
    recorder.failure("manifest_validation", "UPDATE_MANIFEST_INVALID", facts, { kind: "contract_failure" });
    if (mandatory) {
      status.mandatoryVersion = version ?? "unknown";
      status.mandatoryShown = true;
    }
    status.fail({ code: "manifest-invalid", mandatory, diagnosticId, version });
  }

  private onNotAvailable(): void {
    if (this.hasMovedOn()) return;
    const { status, log, checks } = this.parts;
    const { recorder, now } = status.parts;
    log.info("[updater] already up to date");
    const durationMs = now() - checks.startedAt;
    recorder.checkResult("not-available", { ...status.facts(), trigger: status.lastTrigger, durationMs });
    status.mandatoryVersion = null;
    status.availableVersion = null;
    if (!status.downloaded) {
      status.updateSessionId = null;
      status.attemptId = null;
      status.releaseRevision = null;
    }
    status.step({ type: "update-not-available" });
    status.error = null;
    status.progress = null;
    status.artifact = null;
    status.tell();
  }

  private onDownloaded({ version, mandatory = false, releaseNotes = "", releaseRevision }: UpdateManifest): void {
    const { status, downloads, log } = this.parts;
    const { recorder, now } = status.parts;
    const { expectedVersion, startedAt } = downloads;
    if (expectedVersion && expectedVersion !== version) {
      return void log.warn("[updater] ignore stale downloaded event:", version);
    }
    const isNews = version !== status.downloaded?.version || version === expectedVersion;
    status.isDownloading = false;
    status.error = null;
    status.releaseRevision = releaseRevision ?? status.releaseRevision;
    log.info("[updater] downloaded:", version);
    status.downloaded = { version, mandatory, releaseNotes };
    status.step({ type: "download-completed", ...status.ids, version, mandatory });
    if (mandatory) status.mandatoryShown = true;
    const measured = { durationMs: startedAt && now() - startedAt, totalBytes: status.progress?.total };
    recorder.downloadResult("completed", { ...status.facts(), version, mandatory, ...measured });
    if (isNews) this.announceDownloaded();
    status.mandatoryVersion = null;
    status.tell();
  }

  private announceDownloaded(): void {
    const { status } = this.parts;
    const { updateSessionId } = status.ids;
    if (status.downloaded) status.parts.broadcast("update:downloaded", { ...status.downloaded, updateSessionId });
  }

  private onError(error: unknown, work: FeedWork): void {
    const { status, checks, downloads, log } = this.parts;
    logUpdaterFailure(log, "error", error);
    (work === "download" ? downloads : checks).recordFailure(error);
    if (work === "check" && this.hasMovedOn()) return;
    const wasDownloading = status.isDownloading;
    const isMandatory = status.mandatoryVersion !== null;
    status.isDownloading = false;
    if (wasDownloading && isMandatory) status.mandatoryShown = true;
    // Nobody has asked for the check of an update that they needn't have.
    if (!wasDownloading && !isMandatory) return;
    status.fail({
      code: CODES[categorizeUpdateError(error)] ?? (wasDownloading ? "download" : "unknown"),
      mandatory: isMandatory,
      diagnosticId: status.attemptId ?? status.updateSessionId ?? undefined,
      version: status.mandatoryVersion ?? status.availableVersion ?? undefined,
    });
  }

  private isStale(request: unknown): boolean {
    const given = isPlainObject(request) ? request.updateSessionId : undefined;
    return given !== undefined && given !== this.parts.status.updateSessionId;
  }

  private isInstalling(): boolean {
    return this.parts.status.installTriggered || this.isInstallingNatively();
  }

  /** A check may still be under way when a download begins or macOS installs. Its answer then changes nothing. */
  private hasMovedOn(): boolean {
    return this.parts.status.isDownloading || this.isInstallingNatively();
  }

  private isInstallingNatively(): boolean {
    const { native, status } = this.parts;
    return native !== null && (status.installTriggered || native.isPending());
  }
}
