/*
 * Works out what the window shows of an update, as pure functions from the present view and a
 * message to the next view. Optional updates appear in the banner, and mandatory ones in the
 * dialog once they are downloaded, being installed or failed. Snapshots are ordered by their
 * revision. Notices carry none here, so they are compared with the version and phase on show, to
 * keep a late one from undoing an installation. A function that has nothing to change returns the
 * view it was given, and callers may compare by identity.
 */
import type {
  UpdateAvailableNotice,
  UpdateDownloadedNotice,
  UpdateDownloadProgress,
  UpdateErrorPayload,
  UpdateFailure,
  UpdateSnapshot,
} from "#shared/update/updateRecords.ts";

interface Offer {
  version: string;
  updateSessionId?: string;
}

export type UpdateTrouble = Offer & Omit<UpdateFailure, "version" | "mandatory">;

/** An optional update. */
export type UpdateBannerState =
  | ({ tag: "available" | "downloaded" | "installing" } & Offer)
  | ({ tag: "downloading"; progress: UpdateDownloadProgress | null; mandatory: boolean } & Offer)
  | ({ tag: "failed" } & UpdateTrouble);

/** A mandatory update. Nothing shows while it downloads. */
export type MandatoryUpdatePhase =
  | { tag: "idle" }
  | ({ tag: "downloaded"; releaseNotes: string } & Offer)
  | ({ tag: "installing" } & Offer)
  | ({ tag: "error" } & UpdateTrouble);

export interface UpdateView {
  banner: UpdateBannerState | null;
  dialog: MandatoryUpdatePhase;
  /** Of the last snapshot taken in. */
  revision: number;
}

/**
 * The revision starts below zero, so a first snapshot numbered 0 is taken in.
 */
export const NO_UPDATE: UpdateView = { banner: null, dialog: { tag: "idle" }, revision: -1 };

export function applySnapshot(before: UpdateView, snapshot: UpdateSnapshot): UpdateView {
  const { revision, phase, mandatory, version = "", updateSessionId, progress, releaseNotes = "", error } = snapshot;
  // Drops only older snapshots: after revision 5, a 4 is ignored, while another 5 is applied
  // again.
  if (revision < before.revision) return before;
  const view = { ...before, revision };
  const offer = { version, updateSessionId };
  switch (phase) {
    case "idle":
    case "checking":
      // Neither phase clears anything, so a banner or dialog on show outlives a new check; only
      // the revision moves on.
      return view;
    case "available":
      return mandatory ? view : { ...view, banner: { tag: phase, ...offer } };
    case "downloading":
      return mandatory ? view : { ...view, banner: { tag: phase, progress: progress ?? null, mandatory, ...offer } };
    case "downloaded":
      if (mandatory) return { ...view, banner: null, dialog: { tag: phase, releaseNotes, ...offer } };
      return { ...view, banner: { tag: phase, ...offer } };
    case "installing":
      return mandatory ? { ...view, dialog: { tag: phase, ...offer } } : { ...view, banner: { tag: phase, ...offer } };
    case "failed": {
      if (!error) return view;
      // The version is set last, so that an error which has none falls back to the snapshot's.
      const trouble = { ...offer, ...error, version: error.version ?? version };
      if (mandatory) return { ...view, banner: null, dialog: { tag: "error", ...trouble } };
      return { ...view, banner: { tag: "failed", ...trouble } };
    }
  }
}

export function applyAvailable(view: UpdateView, notice: UpdateAvailableNotice): UpdateView {
  const { version, updateSessionId, mandatory } = notice;
  const offer = { version, updateSessionId };
  // It hides whatever is said of an optional update.
  if (mandatory) return { ...view, banner: { tag: "downloading", progress: null, mandatory, ...offer } };
  // With version 2.1.0 downloaded, a notice of 2.1.0 changes nothing, while one of 2.2.0 replaces
  // the banner.
  if (isFurtherOn(view.banner, version, true)) return view;
  return { ...view, banner: { tag: "available", ...offer } };
}

export function applyDownloaded(view: UpdateView, notice: UpdateDownloadedNotice, platform: string): UpdateView {
  const { version, updateSessionId, mandatory, releaseNotes } = notice;
  const offer = { version, updateSessionId };
  if (!mandatory) {
    return isFurtherOn(view.banner, version) ? view : { ...view, banner: { tag: "downloaded", ...offer } };
  }
  // macOS prepares the installation itself, and reports the download once more while it does.
  if (platform === "darwin" && isFurtherOn(view.dialog, version)) return { ...view, banner: null };
  return { ...view, banner: null, dialog: { tag: "downloaded", releaseNotes, ...offer } };
}

export function applyProgress(view: UpdateView, progress: UpdateDownloadProgress): UpdateView {
  // Progress that comes in after the download has ended or failed must not bring its banner back.
  return view.banner?.tag === "downloading" ? { ...view, banner: { ...view.banner, progress } } : view;
}

/**
 * The raw message is taken out here and never reaches the view; texts are chosen by code and
 * reason.
 */
export function applyError(view: UpdateView, { message: _, ...failure }: UpdateErrorPayload): UpdateView {
  const { banner, dialog } = view;
  const isInstallation = failure.stage === "install";
  if (failure.mandatory) {
    // A failed installation stays in the dialog when an error from another stage follows, since
    // its retry depends on the stage.
    const keepsInstallation = !isInstallation && dialog.tag === "error" && dialog.stage === "install";
    const version = failure.version ?? ("version" in dialog ? dialog.version : "");
    return { ...view, banner: null, dialog: keepsInstallation ? dialog : { tag: "error", ...failure, version } };
  }
  // What the failure leaves out is filled in from the banner, so the user still sees which version
  // it concerns.
  const { version = banner?.version ?? "", updateSessionId = banner?.updateSessionId } = failure;
  const failed: UpdateView = { ...view, banner: { tag: "failed", ...failure, version, updateSessionId } };
  // An unreadable manifest is shown whatever the banner says, even if there is none. Other errors
  // need a download or an earlier failure on show, so a network error beside an "available" banner
  // changes nothing.
  if (failure.code === "manifest-invalid" || banner?.tag === "failed" || banner?.tag === "downloading") return failed;
  // A failed check of an update that nobody is waiting for isn't shown.
  return banner?.tag === "installing" && isInstallation ? failed : view;
}

/** Whether that version is being installed already, or its installation has failed. A late notice changes neither. */
function isFurtherOn(
  state: UpdateBannerState | MandatoryUpdatePhase | null,
  version: string,
  orDownloaded = false,
): boolean {
  // Versions are compared as plain strings, and a different one is never further on, so its notice
  // gets through.
  if (!state || state.tag === "idle" || state.version !== version) return false;
  if ("stage" in state && state.stage === "install") return true;
  return state.tag === "installing" || (orDownloaded && state.tag === "downloaded");
}
