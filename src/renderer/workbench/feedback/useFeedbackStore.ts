/*
 * Holds whether the feedback panel is open. Opening tracks an event by itself; closing doesn't, so
 * cancelling has to add its own.
 */
import { create } from "zustand";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";

export const useFeedbackStore = create(() => ({ open: false }));

export function openFeedback(): void {
  useFeedbackStore.setState({ open: true });
  trackTelemetryEvent("feedback_open", { source: "sidebar" });
}

export function closeFeedback(): void {
  useFeedbackStore.setState({ open: false });
}
