import type { Translate } from "../../../i18n/i18n.ts";
import type { ScheduleTimelineEntry } from "../model/occurrences.ts";

const STATUS_TEXTS = {
  planned: "occurrenceStatusPlanned",
  queued: "executionStatusQueued",
  running: "occurrenceStatusRunning",
  done: "occurrenceStatusDone",
  failed: "occurrenceStatusFailed",
  skipped: "executionStatusSkipped",
  cancelled: "executionStatusCancelled",
} as const;

export const statusText = ({ status }: ScheduleTimelineEntry, t: Translate<"schedule">) => t(STATUS_TEXTS[status]);

/** Like "08:00" or "08:00 · Skipped": a run that is to come, or went well, needs no word. */
export function timeText(entry: ScheduleTimelineEntry, t: Translate<"schedule">): string {
  const { timeLabel, status } = entry;
  return status === "planned" || status === "done" ? timeLabel : `${timeLabel} · ${statusText(entry, t)}`;
}
