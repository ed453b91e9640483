/*
 * Sends a telemetry event when a view first comes up with tasks in it, and again on each change of
 * view.
 */
import { useEffect, useRef } from "react";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";

type ViewType = "calendar" | "timeline" | "task_card";

/** Counts each view of the tasks as it comes up. */
export function useViewAnalytics(hasTasks: boolean, view: ViewType): void {
  const lastSent = useRef<ViewType>(undefined);
  useEffect(() => {
    const previous = lastSent.current;
    // Without tasks nothing is remembered, so the first view that has some still counts as the
    // default.
    if (!hasTasks || view === previous) return;
    lastSent.current = view;
    trackTelemetryEvent(
      `schedule_view_${view}`,
      previous ? { previous_view_type: previous, change_source: "user_switch" } : { change_source: "default" },
    );
  }, [hasTasks, view]);
}
