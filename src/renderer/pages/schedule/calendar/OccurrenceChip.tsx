/*
 * Draws one entry as a button of fixed height, with the task's name above its time, and hands the
 * whole entry back on a click. Both lines are cut off when too long, so the tooltip repeats the
 * name, together with the status.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import type { ScheduleTimelineEntry } from "../model/occurrences.ts";
import { statusText, timeText } from "./occurrenceTexts.ts";

interface OccurrenceChipProps {
  entry: ScheduleTimelineEntry;
  onChoose(entry: ScheduleTimelineEntry): void;
  /**
   * Merged last, so a caller's class can win over the ones set here. The day popover passes
   * `shrink-0` to keep chips at full height in its scrolling column.
   */
  className?: string;
}

/** A task's name over its time. What is over is grey. */
export function OccurrenceChip({ entry, onChoose, className }: OccurrenceChipProps) {
  const { t } = useTranslation("schedule");
  const { taskId, taskName, status } = entry;
  // Any status outside these three counts as over, a new one included. A failed run is therefore
  // grey as well, but its time is red.
  const isOver = !["planned", "queued", "running"].includes(status);
  return (
    <button
      type="button"
      data-task={taskId}
      data-status={status}
      title={`${taskName} · ${statusText(entry, t)}`}
      onClick={() => onChoose(entry)}
      className={cn(
        "focus-ring -outline-offset-2! block h-12.5 w-full rounded-md border px-2 text-left text-xs leading-4.5",
        isOver
          ? "border-transparent bg-gray-100 text-muted-foreground hover:bg-gray-150"
          : "border-border bg-background hover:border-gray-300",
        className,
      )}
    >
      <span className="block truncate font-medium">{taskName}</span>
      <span className={cn("block truncate", status === "failed" && "text-destructive")}>{timeText(entry, t)}</span>
    </button>
  );
}
