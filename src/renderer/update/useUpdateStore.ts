/*
 * Holds the update view for this window and keeps it in step with the main process. Each message
 * passes through a pure function that computes the next view, and some are also recorded as
 * telemetry. Listeners are attached before the current snapshot is requested, so no change in
 * between is lost, and the revision check settles which snapshot is newer.
 */
import { create } from "zustand";
import type { UpdateErrorPayload } from "#shared/update/updateRecords.ts";
import { reportUpdateUiFailure } from "../telemetry/reportUpdateUiFailure.ts";
import { trackTelemetryEvent } from "../telemetry/trackTelemetryEvent.ts";
import {
  applyAvailable,
  applyDownloaded,
  applyError,
  applyProgress,
  applySnapshot,
  NO_UPDATE,
  type UpdateView,
} from "./updateView.ts";

/** What this window says of an update. */
export const useUpdateStore = create<UpdateView>(() => NO_UPDATE);

/** Until the returned function is called, the store follows the main process. */
export function followUpdates(): () => void {
  const { updateAPI, desktopAPI } = window;
  // Turns a view function into a listener. The steps return complete views, so the state is
  // replaced rather than merged.
  const apply = <Notice>(step: (view: UpdateView, notice: Notice) => UpdateView) => {
    return (notice: Notice) => useUpdateStore.setState((view) => step(view, notice), true);
  };
  const takeSnapshot = apply(applySnapshot);
  const stops = [
    updateAPI.onStateChanged(takeSnapshot),
    updateAPI.onDownloadProgress(apply(applyProgress)),
    updateAPI.onUpdateAvailable((notice) => {
      const { version, updateSessionId, mandatory } = notice;
      // Compared by identity afterwards: a notice that left the banner as it was isn't counted as
      // shown.
      const before = useUpdateStore.getState().banner;
      apply(applyAvailable)(notice);
      if (mandatory) trackTelemetryEvent("update_download_started", { version, updateSessionId });
      else if (useUpdateStore.getState().banner !== before) trackBanner("available", version, updateSessionId);
    }),
    updateAPI.onUpdateDownloaded((notice) => {
      const { version, updateSessionId, mandatory } = notice;
      // Called directly because it needs the platform as a third argument, which apply doesn't
      // pass.
      useUpdateStore.setState((view) => applyDownloaded(view, notice, desktopAPI.platform), true);
      if (!mandatory) trackBanner("downloaded", version, updateSessionId);
      else trackTelemetryEvent("update_dialog_shown", { variant: "downloaded", version, updateSessionId });
    }),
    updateAPI.onUpdateError((failure) => {
      // Must run before the error is applied, because it asks whether the banner is still
      // "downloading", and applying the error turns that into "failed".
      trackFailure(failure);
      apply(applyError)(failure);
    }),
  ];
  // Object() lets the code be read even when the rejection is null or undefined.
  updateAPI.getSnapshot().then(takeSnapshot, (error: unknown) => {
    // Its handler is there before any page, so the application is quitting already.
    if (Object(error).code === "NO_HANDLER") return;
    reportUpdateUiFailure("snapshot_read", "UPDATE_SNAPSHOT_READ_FAILED");
  });
  return () => {
    for (const stop of stops) stop();
  };
}

function trackFailure({ mandatory, updateSessionId }: UpdateErrorPayload): void {
  const { banner } = useUpdateStore.getState();
  if (mandatory) trackTelemetryEvent("update_dialog_shown", { variant: "error", updateSessionId });
  else if (banner?.tag === "downloading") trackBanner("failed", banner.version, banner.updateSessionId);
}

function trackBanner(variant: "available" | "downloaded" | "failed", version: string, updateSessionId?: string): void {
  trackTelemetryEvent("update_banner_shown", { variant, version: version || "unknown", updateSessionId });
}
