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
import type { Machine, UpdateArtifact } from "../feed/updateManifest.ts";
import type { UpdateEvent, UpdateRecorder } from "../journal/UpdateRecorder.ts";
import {
  IDLE_LIFECYCLE,
  reduceUpdateLifecycle,
  type UpdateLifecycle,
  type UpdateLifecycleEvent,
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

/** Where the update stands, for the whole life of the process, and what windows and journal are told about it. */
export class UpdateStatus {
  lifecycle: UpdateLifecycle = IDLE_LIFECYCLE;
  /** Announced and not downloaded yet. "unknown" when the feed said that it must be installed, but not what. */
  mandatoryVersion: string | null = null;
  /** The version announced last. */
  availableVersion: string | null = null;
  /** Kept for the rest of the process. */
  downloaded: { version: string; releaseNotes: string; mandatory: boolean } | null = null;
  /** True until the running download has ended, one way or another. */
  isDownloading = false;
  /** An installation has been started and not given up. */
  installTriggered = false;
  /** The application is quitting to install. */
  quitStarted = false;
  /** The user has seen that there is a mandatory update. */
  mandatoryShown = false;
  /** Names the offered update: requests that name another one are refused. */
  updateSessionId: string | null = null;
  /** Names one try at getting it, in journal, reports and the user's support reference. */
  attemptId: string | null = null;
  lastTrigger: CheckTrigger = "poll";
  releaseRevision: string | null = null;
  artifact: UpdateArtifact | null = null;
  progress: UpdateDownloadProgress | null = null;
  error: UpdateFailure | null = null;
  private revision = 0;

  constructor(readonly parts: UpdateStatusParts) {}

  ensureAttemptId(): string {
    this.attemptId ??= randomUUID();
    return this.attemptId;
  }

  get ids(): { attemptId?: string; updateSessionId?: string } {
    return { attemptId: this.attemptId ?? undefined, updateSessionId: this.updateSessionId ?? undefined };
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
      ...(this.releaseRevision && { releaseRevision: this.releaseRevision }),
      ...(this.artifact && { artifactSha512: this.artifact.sha512, artifactSize: this.artifact.size }),
    };
  }

  snapshot(): UpdateSnapshot {
    const { lifecycle, error, downloaded } = this;
    const version =
      error?.version ?? lifecycle.version ?? this.availableVersion ?? this.mandatoryVersion ?? downloaded?.version;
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

  /** Takes a step of the lifecycle. The windows hear of it with the next `tell`. */
  step(event: UpdateLifecycleEvent): void {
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
    const version = this.availableVersion ?? this.mandatoryVersion ?? this.downloaded?.version ?? "unknown";
    return once((error: unknown) => {
      const category = { errorCategory: categorizeUpdateError(error), message: errorMessage(error) };
      const facts = { ...this.facts(), attemptId, version, durationMs: now() - startedAt, ...category };
      if (what === "download") recorder.downloadResult("failed", facts);
      else recorder.checkResult("error", { ...facts, trigger: this.lastTrigger });
    });
  }
}
