import { useQuery } from "@tanstack/react-query";
import { groupBy, range } from "es-toolkit";
import { memo, useMemo } from "react";
import { useLanguage } from "../../../i18n/useTranslation.ts";
import { startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { occurrencesBetween, type ScheduleTimelineEntry } from "../model/occurrences.ts";
import { monthTitle } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { runsInSpanQuery } from "../service/scheduleQueries.ts";
import { CalendarDayCell, type DayHandlers } from "./CalendarDayCell.tsx";
import { endOfWeek, type Months } from "./calendarMonths.ts";
import { RunsFailure } from "./RunsFailure.tsx";

interface CalendarWeekRowProps {
  sunday: Date;
  tasks: readonly ScheduledTaskItem[];
  /** Days outside them are faded. */
  months: Months;
  activeMonth: Date;
  now: Date;
  handlers: DayHandlers;
}

const NO_RUNS: [] = [];

/** Reads what ran in its week once it comes into view. */
export const CalendarWeekRow = memo(function CalendarWeekRow(props: CalendarWeekRowProps) {
  const { sunday, tasks, months, activeMonth, now, handlers } = props;
  const language = useLanguage();
  const end = endOfWeek(sunday);
  const query = useQuery({ ...runsInSpanQuery({ from: sunday, to: end }), enabled: sunday <= now });
  const runs = query.data ?? NO_RUNS;
  const days = range(7).map((offset) => startOfDay(sunday, offset));
  const firstOfMonth = days.find((day) => day.getDate() === 1);
  // Only the week of today changes with the time.
  const clock = sunday <= now && now <= end ? now.getTime() : 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the clock decides what is planned and what is over
  const entries = useMemo(
    () => groupBy(occurrencesBetween(tasks, runs, sunday, endOfWeek(sunday)), ({ date }) => date),
    [tasks, runs, sunday, clock],
  );

  return (
    <div data-week={formatDate(sunday)} className="relative grid h-full grid-cols-7">
      {days.map((day) => (
        <CalendarDayCell
          key={day.getTime()}
          day={day}
          today={now}
          entries={entries[formatDate(day)] ?? NO_ENTRIES}
          isListed={months.first <= day && day < startOfDay(months.end)}
          isActive={day.getMonth() === activeMonth.getMonth() && day.getFullYear() === activeMonth.getFullYear()}
          handlers={handlers}
        />
      ))}
      {firstOfMonth && (
        <span
          aria-hidden
          className="pointer-events-none absolute top-2 left-1/2 -translate-x-1/2 rounded-md bg-gray-700 px-3 py-1.5 font-medium text-sm text-white opacity-0 transition-opacity in-data-scrolling:opacity-100"
        >
          {monthTitle(firstOfMonth, language)}
        </span>
      )}
      {query.isError && <RunsFailure className="absolute inset-x-0 bottom-1" onRetry={query.refetch} />}
    </div>
  );
});

const NO_ENTRIES: ScheduleTimelineEntry[] = [];
