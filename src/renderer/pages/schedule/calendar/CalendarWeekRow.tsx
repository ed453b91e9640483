/*
 * Draws one week as seven day cells, worked out from its Sunday. Each cell learns whether its day
 * lies in the listed months and whether it belongs to the active one. A week in which a month
 * begins also carries that month's title, which shows while an ancestor is marked by
 * `data-scrolling`.
 */
import { range } from "es-toolkit";
import { memo } from "react";
import { useLanguage } from "../../../i18n/useTranslation.ts";
import { startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { monthTitle } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { CalendarDayCell, type DayHandlers } from "./CalendarDayCell.tsx";
import type { Months } from "./calendarMonths.ts";

interface CalendarWeekRowProps {
  sunday: Date;
  tasks: readonly ScheduledTaskItem[];
  /** Days outside them are faded. */
  months: Months;
  activeMonth: Date;
  now: Date;
  handlers: DayHandlers;
}

/**
 * Scrolling alone needn't draw a week again, as long as the parent passes the same objects. A new
 * minute or another active month does.
 */
export const CalendarWeekRow = memo(function CalendarWeekRow(props: CalendarWeekRowProps) {
  const { sunday, tasks, months, activeMonth, now, handlers } = props;
  const language = useLanguage();
  // Stepped by calendar days, not by 24 hours, so that a change of the clocks can't shift a cell
  // to another date.
  const days = range(7).map((offset) => startOfDay(sunday, offset));
  // Seven days hold at most one 1st. For Sunday 30 March 2025 it is Tuesday 1 April; most weeks
  // have none and get no title.
  const firstOfMonth = days.find((day) => day.getDate() === 1);

  return (
    <div data-week={formatDate(sunday)} className="relative grid h-full grid-cols-7">
      {days.map((day) => (
        <CalendarDayCell
          key={day.getTime()}
          day={day.getTime()}
          tasks={tasks}
          now={now}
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
    </div>
  );
});
