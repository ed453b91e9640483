/*
 * Draws one day of the month calendar, with at most two entries and a button for the rest. What
 * ran comes from a query for this day, what is planned is worked out from the tasks, and both are
 * merged into one list of entries. Days that are not yet over also offer to create a task. The
 * cell is memoized, so its props are chosen to compare cheaply.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { memo, useMemo } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { isDayBefore, isSameDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { occurrencesBetween, type ScheduleTimelineEntry } from "../model/occurrences.ts";
import { fullDay, shortDay } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { useFirstRunsOfDay } from "../service/scheduleQueries.ts";
import { endOfDay } from "./calendarMonths.ts";
import { OccurrenceChip } from "./OccurrenceChip.tsx";
import { RunsFailure } from "./RunsFailure.tsx";

export interface DayHandlers {
  onChoose(entry: ScheduleTimelineEntry): void;
  onCreate(): void;
  /** Beside the button. */
  onShowAll(day: Date, button: HTMLElement): void;
}

/**
 * The day is a number so that memo can compare it by value; a Date made anew at each render would
 * count as a change. The handlers object must stay the same between renders for the same reason.
 */
interface CalendarDayCellProps {
  /** When it begins. */
  day: number;
  tasks: readonly ScheduledTaskItem[];
  now: Date;
  /**
   * When false, the whole cell is dimmed to half but still works.
   */
  isListed: boolean;
  /** Its month is the one in the title. */
  isActive: boolean;
  handlers: DayHandlers;
}

const MOST_SHOWN = 2;
/**
 * A constant, so that the runs keep their identity while nothing has been read, and the entries
 * aren't worked out again at each render.
 */
const NO_RUNS: { runs: []; total: number } = { runs: [], total: 0 };

/** Reads what ran on its day once it comes into view. */
export const CalendarDayCell = memo(function CalendarDayCell(props: CalendarDayCellProps) {
  const { tasks, now, isListed, isActive, handlers } = props;
  const { t, language } = useTranslation("schedule");
  const day = new Date(props.day);
  const isPast = isDayBefore(day, now);
  const isToday = isSameDay(day, now);
  // The day is given by its start, so today counts as begun and is asked for, while a later day is
  // not: nothing can have run on it.
  const query = useFirstRunsOfDay({ from: day, to: endOfDay(day) }, day <= now);
  const { runs, total } = query.data ?? NO_RUNS;
  // Only today changes with the time.
  const clock = isToday ? now.getTime() : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the clock decides what is planned and what is over
  const entries = useMemo(
    () => occurrencesBetween(tasks, runs, new Date(props.day), endOfDay(new Date(props.day))),
    [tasks, runs, props.day, clock],
  );
  // The query brings only the first runs, so those left out are added from the total. With 5 of 12
  // runs read and 3 planned, there are 8 entries, and 8 + 12 - 5 - 2 gives 13 hidden. With a
  // single entry and nothing left out it is -1, which is why the button asks for more than zero.
  const hiddenCount = entries.length + total - runs.length - MOST_SHOWN;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a short cut for the mouse; the keyboard has the button
    <div
      className={cn("group min-w-0 border-border border-r border-b p-1.5", !isListed && "opacity-50")}
      onDoubleClick={({ target }) => !isPast && !(target as Element).closest("button") && handlers.onCreate()}
    >
      <div className="mb-1 flex h-6 items-center justify-between">
        <time
          dateTime={formatDate(day)}
          aria-current={isToday ? "date" : undefined}
          className={cn(
            "whitespace-nowrap rounded-full px-1 text-xs leading-6",
            isActive ? "text-foreground" : "text-gray-500",
            isToday && "min-w-6 bg-gray-800 px-1.5 text-center text-white",
          )}
        >
          {day.getDate() === 1 ? shortDay(day, language) : day.getDate()}
        </time>
        {!isPast && (
          <button
            type="button"
            aria-label={`${t("createManually")}, ${fullDay(day, language)}`}
            onClick={handlers.onCreate}
            className="focus-ring rounded-sm p-1 text-gray-600 opacity-0 hover:bg-gray-100 focus-visible:opacity-100 group-hover:opacity-100"
          >
            <PlusIcon aria-hidden size={14} />
          </button>
        )}
      </div>
      <div className="flex flex-col gap-1">
        {entries.slice(0, MOST_SHOWN).map((entry) => (
          <OccurrenceChip key={`${entry.taskId}:${entry.timestamp}`} entry={entry} onChoose={handlers.onChoose} />
        ))}
        {hiddenCount > 0 && (
          <button
            type="button"
            onClick={({ currentTarget }) => handlers.onShowAll(day, currentTarget)}
            className="focus-ring self-start rounded-sm px-1.5 text-muted-foreground text-xs leading-5 hover:bg-gray-100"
          >
            {`+${hiddenCount} ${t("more")}`}
          </button>
        )}
        {query.isError && <RunsFailure isBrief onRetry={query.refetch} />}
      </div>
    </div>
  );
});
