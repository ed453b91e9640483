import { randomUUID } from "node:crypto";
import { once } from "es-toolkit";
import { errorMessage } from "#shared/errorMessage.ts";
import type {
  UpdateDownloadLinks,
  UpdateDownloadProgress,
  UpdateFailure,
  UpdateSnapshot,
} from "#shared/update/updateRecords.ts";
import type { BroadcastToWindows } from "../../app/pageEvents.ts";
import { categorizeUpdateError } from "../feed/updateErrors.ts";
import type { Machine, UpdateArtifact, UpdateManifest } from "../feed/updateManifest.ts";
import type { UpdateEvent, UpdateRecorder } from "../journal/UpdateRecorder.ts";
import { InstallationState } from "./InstallationState.ts";
import {
  IDLE_LIFECYCLE,
  reduceUpdateLifecycle,
  type UpdateLifecycleEvent,
  type UpdateLifecycleState,
} from "./updateLifecycle.ts";

export interface UpdateStatusParts {
  currentVersion: string;
  channel: string;
  machine: Machine;
  recorder: UpdateRecorder;
  broadcast: BroadcastToWindows;
  getDownloadLinks(): UpdateDownloadLinks;
  now(): number;
}

export type CheckTrigger = "poll" | "manual";
type Failure = Pick<UpdateFailure, "code" | "mandatory" | "diagnosticId" | "version" | "stage" | "reason">;

interface DownloadedRelease {
  version: string;
  releaseNotes: string;
  mandatory: boolean;
}

interface Offer {
  /** "unknown" when the feed said that it must be installed, but not what it is. */
  version: string;
  /** It has to be installed, and isn't downloaded yet. */
  mandatory: boolean;
  /** The windows were told of it, and the user hasn't asked again since. */
  isAnnounced: boolean;
}

/** Where the update stands, for the whole life of the process, and what windows and journal are told about it. */
export class UpdateStatus {
  readonly installation = new InstallationState();
  private lifecycle: UpdateLifecycleState = IDLE_LIFECYCLE;
  /** What the feed offered last. It stays once it is downloaded. */
  private offer: Offer | null = null;
  private downloadedRelease: DownloadedRelease | null = null;
  private isDownloadRunning = false;
  /** The user has seen that there is a mandatory update. */
  private mandatoryShown = false;
  /** Names the offered update: requests that name another one are refused. */
  private updateSessionId: string | null = null;
  /** Names one try at getting it, in journal, reports and the user's support reference. */
  private attemptId: string | null = null;
  private lastTrigger: CheckTrigger = "poll";
  private releaseRevision: string | null = null;
  private artifact: UpdateArtifact | null = null;
  private progress: UpdateDownloadProgress | null = null;
  private error: UpdateFailure | null = null;
  private revision = 0;

  constructor(readonly parts: UpdateStatusParts) {}

  /** Kept for the rest of the process. */
  get downloaded(): Readonly<DownloadedRelease> | null {
    return this.downloadedRelease;
  }

  /** Until the running download has ended, one way or another. */
  get isDownloading(): boolean {
    return this.isDownloadRunning;
  }

  /** Why the feed was asked last. */
  get trigger(): CheckTrigger {
    return this.lastTrigger;
  }

  get offeredVersion(): string | undefined {
    return this.offer?.version;
  }

  get announcedVersion(): string | null {
    return this.offer?.isAnnounced ? this.offer.version : null;
  }

  /** Of an update that has to be installed, and isn't downloaded yet. */
  get mandatoryVersion(): string | null {
    return this.offer?.mandatory ? this.offer.version : null;
  }

  get ids(): { attemptId?: string; updateSessionId?: string } {
    return { attemptId: this.attemptId ?? undefined, updateSessionId: this.updateSessionId ?? undefined };
  }

  /** By which the user's support finds the update. */
  get diagnosticId(): string | undefined {
    return this.attemptId ?? this.updateSessionId ?? undefined;
  }

  ensureAttemptId(): string {
    this.attemptId ??= randomUUID();
    return this.attemptId;
  }

  /** A mandatory update that was announced, but neither shown nor installed. */
  getPendingMandatoryNotice(): { version: string; updateSessionId?: string } | null {
    const { mandatoryVersion: version, ids } = this;
    if (!version || this.mandatoryShown || this.installation.isBegun) return null;
    return { version, updateSessionId: ids.updateSessionId };
  }

  beginCheck(trigger: CheckTrigger): void {
    this.lastTrigger = trigger;
    this.step({ type: "check-started", attemptId: this.ensureAttemptId() });
  }

  /** The user asks while a check runs, which then is theirs. */
  joinCheck(): void {
    this.lastTrigger = "manual";
  }

  endCheck(): void {
    this.step({ type: "check-finished" });
    this.tell();
  }

  /** The next announcement counts as a new one, so that a banner put away comes back. */
  forgetAnnouncement(): void {
    this.offer = this.offer?.mandatory ? { ...this.offer, isAnnounced: false } : null;
  }

  /** Tells whether the windows have heard of it, and whether it waits to be installed. */
  noteOffer(manifest: UpdateManifest, artifact: UpdateArtifact): "new" | "known" | "downloaded" {
    const { version, mandatory = false, releaseRevision = null } = manifest;
    const isKnown = version === this.announcedVersion;
    const isDownloaded = version === this.downloadedRelease?.version;
    this.error = null;
    this.releaseRevision = releaseRevision;
    this.artifact = artifact;
    if (!isKnown && !isDownloaded) this.updateSessionId = null;
    const updateSessionId = this.updateSessionId ?? randomUUID();
    this.updateSessionId = updateSessionId;
    const attemptId = this.ensureAttemptId();

    const replacesMandatory = this.mandatoryVersion !== null;
    if (isDownloaded) {
      if (this.lastTrigger === "manual") this.offer = { version, mandatory: replacesMandatory, isAnnounced: true };
      return "downloaded";
    }
    this.offer = { version, mandatory: mandatory || replacesMandatory, isAnnounced: true };
    if (!isKnown) this.mandatoryShown = false;
    this.step({ type: "update-available", attemptId, updateSessionId, version, mandatory });
    return isKnown ? "known" : "new";
  }

  /** A mandatory update stays one when nobody can read what it is: the pages hold on to it. */
  refuseOffer(version: string | undefined, mandatory: boolean): void {
    const diagnosticId = this.ensureAttemptId();
    if (mandatory) {
      this.offer = { version: version ?? "unknown", mandatory, isAnnounced: false };
      this.mandatoryShown = true;
    }
    this.fail({ code: "manifest-invalid", mandatory, diagnosticId, version });
  }

  /** The feed has nothing newer than what runs. */
  withdrawOffer(): void {
    this.offer = null;
    if (!this.downloadedRelease) {
      this.updateSessionId = null;
      this.attemptId = null;
      this.releaseRevision = null;
    }
    this.step({ type: "update-not-available" });
    this.error = null;
    this.progress = null;
    this.artifact = null;
    this.tell();
  }

  beginDownload(): void {
    this.isDownloadRunning = true;
    this.progress = null;
    this.step({ type: "download-started", ...this.ids });
  }

  noteProgress(progress: UpdateDownloadProgress): void {
    this.progress = progress;
    this.parts.broadcast("update:download-progress", progress, { quiet: true });
    this.tell();
  }

  endDownload(): void {
    this.isDownloadRunning = false;
  }

  /** The windows tell of it, also when it was a mandatory one. */
  failDownload(): void {
    if (this.isDownloadRunning && this.mandatoryVersion !== null) this.mandatoryShown = true;
    this.endDownload();
  }

  noteDownloaded({ version, mandatory = false, releaseNotes = "", releaseRevision }: UpdateManifest): void {
    this.isDownloadRunning = false;
    this.error = null;
    this.releaseRevision = releaseRevision ?? this.releaseRevision;
    this.downloadedRelease = { version, mandatory, releaseNotes };
    if (mandatory) this.mandatoryShown = true;
    if (this.offer) this.offer.mandatory = false;
    this.step({ type: "download-completed", ...this.ids, version, mandatory });
  }

  /** The windows learn that it can be installed. */
  announceDownloaded(): void {
    const { updateSessionId } = this.ids;
    if (this.downloadedRelease)
      this.parts.broadcast("update:downloaded", { ...this.downloadedRelease, updateSessionId });
  }

  /** For the windows. Nothing is installed yet. */
  showInstalling(): void {
    this.step({ type: "install-started", ...this.ids });
    this.tell();
  }

  /** Names the very file, for whoever compares it with what was published. */
  get release(): { releaseRevision?: string; artifactSha512?: string; artifactSize?: number } {
    return {
      ...(this.releaseRevision && { releaseRevision: this.releaseRevision }),
      ...(this.artifact && { artifactSha512: this.artifact.sha512, artifactSize: this.artifact.size }),
    };
  }

  /** What every record of this update says. */
  facts(): UpdateEvent {
    const { currentVersion, channel, machine } = this.parts;
    return {
      ...this.ids,
      currentVersion,
      mandatory: this.mandatoryVersion !== null,
      channel,
      platform: machine.platform,
      arch: machine.arch,
      ...this.release,
    };
  }

  snapshot(): UpdateSnapshot {
    const { lifecycle, error, downloaded } = this;
    const version = error?.version ?? lifecycle.version ?? this.offeredVersion ?? downloaded?.version;
    return {
      revision: this.revision,
      phase: lifecycle.phase,
      mandatory: error?.mandatory ?? lifecycle.mandatory,
      ...(version && { version }),
      ...(downloaded && { releaseNotes: downloaded.releaseNotes }),
      ...(this.releaseRevision && { releaseRevision: this.releaseRevision }),
      ...(this.progress && { progress: this.progress }),
      ...(error && { error }),
      ...(this.updateSessionId && { updateSessionId: this.updateSessionId }),
    };
  }

  /** The windows hear of it with the next `tell`. */
  private step(event: UpdateLifecycleEvent): void {
    this.lifecycle = reduceUpdateLifecycle(this.lifecycle, event);
  }

  tell(): void {
    this.revision++;
    this.parts.broadcast("update:state", this.snapshot(), { quiet: true });
  }

  fail(failure: Failure): void {
    const { version, mandatory, diagnosticId } = failure;
    const { attemptId = diagnosticId, updateSessionId } = this.ids;
    this.step({ type: "failed", attemptId, updateSessionId, version, mandatory });
    this.error = { ...failure, downloadLinks: this.parts.getDownloadLinks(), updateSessionId };
    this.parts.broadcast("update:error", { ...this.error, message: "The update could not be completed." });
    this.tell();
  }

  /** Of a check or download that begins now. Its failure arrives as an event and as a rejection, and counts once. */
  failureRecorder(what: "check" | "download"): (error: unknown) => void {
    const { recorder, now } = this.parts;
    const startedAt = now();
    const attemptId = this.ensureAttemptId();
    const version = this.offeredVersion ?? this.downloaded?.version ?? "unknown";
    return once((error: unknown) => {
      const category = { errorCategory: categorizeUpdateError(error), message: errorMessage(error) };
      const facts = { ...this.facts(), attemptId, version, durationMs: now() - startedAt, ...category };
      if (what === "download") recorder.downloadResult("failed", facts);
      else recorder.checkResult("error", { ...facts, trigger: this.lastTrigger });
    });
  }
}
