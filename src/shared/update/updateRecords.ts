import { z } from "@korvane/protocol";

export type UpdatePhase = "idle" | "checking" | "available" | "downloading" | "downloaded" | "installing" | "failed";

/**
 * How far a page is: nothing to work with yet; usable, but what comes next is up to the user or the network; or usable
 * with an agent that has answered it. Earlier versions read these words, too (VersionTrial).
 */
export const StartState = z.enum(["starting", "waiting", "served"]);
export type StartState = z.infer<typeof StartState>;

/** Why the user can't just try again. */
export type UpdateInstallReason = "restart-required" | "handoff-pending" | "busy";

export type UpdateErrorCode =
  "network" | "server" | "integrity" | "manifest-invalid" | "download" | "install" | "unconfirmed" | "unknown";

/** Where the user gets an installer by hand. An address that isn't configured is missing. */
export interface UpdateDownloadLinks {
  website?: string;
  dmg?: string;
  pkg?: string;
  exe?: string;
}

export interface UpdateDownloadProgress {
  /** 0 to 100, with fractions. */
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export interface UpdateFailure {
  mandatory: boolean;
  code: UpdateErrorCode;
  /** Only where the installation failed, not the download. */
  stage?: "install";
  reason?: UpdateInstallReason;
  /** The user gives it to support. */
  diagnosticId?: string;
  version?: string;
  downloadLinks?: UpdateDownloadLinks;
  updateSessionId?: string;
}

/** Pages choose their own words from `code` and `reason`. */
export type UpdateErrorPayload = UpdateFailure & { message: string };

export interface UpdateSnapshot {
  /** Grows with each broadcast, so that an older snapshot is known as one. */
  revision: number;
  phase: UpdatePhase;
  mandatory: boolean;
  version?: string;
  releaseNotes?: string;
  releaseRevision?: string;
  progress?: UpdateDownloadProgress;
  error?: UpdateFailure;
  /** Names the offered update. A request that names another one is refused. */
  updateSessionId?: string;
}

export interface UpdateAvailableNotice {
  version: string;
  releaseDate?: string;
  mandatory: boolean;
  updateSessionId?: string;
}

export interface UpdateDownloadedNotice {
  version: string;
  mandatory: boolean;
  /** Markdown. */
  releaseNotes: string;
  updateSessionId?: string;
}

export interface UpdateCommandResult {
  status: "accepted" | "busy" | "stale-session" | "unavailable";
}

export type ManualUpdateCheckResult =
  | { status: "available"; version: string }
  | { status: "not-available" }
  | { status: "error"; message: string }
  | { status: "busy" };

export type UpdateDiagnosticsExportResult = { status: "saved"; filePath: string } | { status: "canceled" };
