/*
 * Draws one row of the timeline: the day's label, a dot on a dashed line, and a button with the
 * task's name and time. The dot is dark for what ran today, light for earlier runs and hollow for
 * what is to come. The row itself says whether it is upcoming and whether it shows its day, so
 * nothing is compared with its neighbors here.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { isSameDay } from "../../../ui-kit/date/calendarDays.ts";
import { shortDay } from "../model/scheduleDates.ts";
import type { CalendarViewProps } from "./CalendarViewProps.ts";
import { timeText } from "./occurrenceTexts.ts";
import type { TimelineRow } from "./timelineRows.ts";

/**
 * Takes the fields of an entry row as they are, so that the timeline can spread a row into it. A
 * field added to that kind of row is accepted here too.
 */
type TimelineEntryProps = Extract<TimelineRow, { kind: "entry" }> & Pick<CalendarViewProps, "now" | "onChoose">;

/** One run or planned time on the dashed line of its day. */
export function TimelineEntry({ entry, isUpcoming, showsDay, now, onChoose }: TimelineEntryProps) {
  const { t, language } = useTranslation("schedule");
  const day = new Date(entry.timestamp);
  // Decides both the label and the dot, but isUpcoming goes first for the dot: a time planned for
  // later today is labelled as today and still gets a hollow one.
  const isToday = isSameDay(day, now);
  // The line starts as far above its column as the row's top padding, `-top-2` against `pt-2`, and
  // so meets the row above without a gap.
  return (
    <div className="flex h-full gap-3 px-6 pt-2 text-sm">
      <span className="w-13.5 shrink-0 pt-3 text-right text-muted-foreground text-xs">
        {showsDay && (isToday ? t("today") : shortDay(day, language))}
      </span>
      <span aria-hidden className="relative w-2 shrink-0">
        <span className="absolute -top-2 -bottom-0 left-1/2 border-border border-l border-dashed" />
        <span
          className={cn(
            "absolute top-4 size-2 rounded-full",
            isToday && !isUpcoming && "bg-gray-800",
            !isToday && !isUpcoming && "bg-gray-300",
            isUpcoming && "border border-gray-400 bg-background",
          )}
        />
      </span>
      <button
        type="button"
        data-task={entry.taskId}
        data-status={entry.status}
        onClick={() => onChoose(entry)}
        className={cn(
          "focus-ring flex h-13 min-w-0 flex-1 items-center gap-3 rounded-lg border border-border px-4 text-left hover:border-gray-300",
          !isUpcoming && "border-transparent bg-gray-50 text-muted-foreground",
        )}
      >
        <span className="min-w-0 flex-1 truncate font-medium">{entry.taskName}</span>
        <span className={cn("text-xs", entry.status === "failed" && "text-destructive")}>{timeText(entry, t)}</span>
      </button>
    </div>
  );
}
