/*
 * Draws the schedule as a scrolling list of weeks and tells the parent which month is in view. The
 * span of months gives a row for each of its weeks; RowsInTime draws those near the view and
 * reports back to noteView, which names the month and lengthens the span near its end. The popover
 * for a single day is opened from here too.
 */
import { WEEKDAYS } from "@korvane/protocol";
import { type Ref, useImperativeHandle, useMemo, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { monthOf, startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { DayHandlers } from "./CalendarDayCell.tsx";
import type { CalendarViewHandle, CalendarViewProps } from "./CalendarViewProps.ts";
import { CalendarWeekRow } from "./CalendarWeekRow.tsx";
import { sundaysOf, weeksInViewFor } from "./calendarMonths.ts";
import { type DayOccurrences, DayOccurrencesPopover } from "./DayOccurrencesPopover.tsx";
import { RowsInTime, type RowsInTimeHandle } from "./RowsInTime.tsx";

const ROW_PX = 176;
const MONTHS_AHEAD = 12;
const MORE_MONTHS = 6;
const NEAR_THE_END = 5;
const OVERSCAN = 1;

/** Week after week, without an end. */
export function CalendarMonthGrid(props: CalendarViewProps & { ref: Ref<CalendarViewHandle>; onCreate(): void }) {
  const { ref, tasks, now, firstMonth, activeMonth, onMonthInView } = props;
  const { t } = useTranslation("schedule");
  const rowsRef = useRef<RowsInTimeHandle>(null);
  const [monthsAhead, setMonthsAhead] = useState(MONTHS_AHEAD);
  const [openDay, setOpenDay] = useState<DayOccurrences>();
  // A number, because now changes by the minute: the months and rows stay the same objects until
  // the month turns.
  const thisMonth = monthOf(now).getTime();

  // With now in March 2025 and 12 months ahead, end is 1 April 2026, so March 2026 is the last
  // month listed.
  const months = useMemo(
    () => ({ first: firstMonth, end: monthOf(new Date(thisMonth), monthsAhead + 1) }),
    [firstMonth, thisMonth, monthsAhead],
  );
  const rows = useMemo(
    () => sundaysOf(months).map((sunday) => ({ key: formatDate(sunday), height: ROW_PX, sunday })),
    [months],
  );
  // With January 2025 as the first month, 30 March gives [8, 13]: the week of 1 March goes to the
  // top, and that of 31 March stays in view.
  const placeOf = (day: Date) => weeksInViewFor(day, months.first);

  useImperativeHandle(ref, () => ({
    goTo(day) {
      if (months.first <= day && day < months.end) rowsRef.current?.scrollTo(...placeOf(day));
    },
  }));

  const latest = useLatest(props);
  // Made once, so that the memoized week rows are given the same object at each render, while
  // latest leads to the newest callbacks.
  const [handlers] = useState(
    (): DayHandlers => ({
      onChoose: (entry) => latest.current.onChoose(entry),
      onCreate: () => latest.current.onCreate(),
      onShowAll: (day, button) => setOpenDay({ day, button }),
    }),
  );

  function noteView(first: number, last: number): void {
    // With 60 rows this holds from index 56 on. RowsInTime reports again when the rows change, so
    // the span grows until its end is far enough away.
    if (last > rows.length - NEAR_THE_END) setMonthsAhead(monthsAhead + MORE_MONTHS);
    const [top, next] = [rows[first]?.sunday, rows[first + 1]?.sunday];
    // The second row counts first: with 23 March 2025 at the top, the next week holds 1 April, so
    // April is reported.
    const month = (next && monthBegunIn(next)) ?? (top && (monthBegunIn(top) ?? monthOf(top)));
    if (month) onMonthInView(month);
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div
        aria-hidden
        className="grid grid-cols-7 border-border border-b overflow-hidden [scrollbar-gutter:stable] text-center text-gray-600 text-xs leading-8"
      >
        {WEEKDAYS.map(({ narrow, short }) => (
          <span key={short}>{t(narrow)}</span>
        ))}
      </div>
      <RowsInTime
        ref={rowsRef}
        rows={rows}
        first={placeOf(activeMonth.getTime() === thisMonth ? now : activeMonth)}
        overscan={OVERSCAN}
        label={t("gridViewAriaLabel")}
        onView={noteView}
        drawRow={({ sunday }) => <CalendarWeekRow {...{ sunday, tasks, months, activeMonth, now, handlers }} />}
      />
      {openDay && (
        <DayOccurrencesPopover
          {...openDay}
          tasks={tasks}
          onChoose={props.onChoose}
          onClose={() => setOpenDay(undefined)}
        />
      )}
    </div>
  );
}

/** The month whose first day lies in the week. */
function monthBegunIn(sunday: Date): Date | undefined {
  const month = monthOf(startOfDay(sunday, 6));
  // The week of Sunday 2 March 2025 ends on the 8th, whose month began before that Sunday, so it
  // gives undefined. A Sunday that is itself the 1st counts.
  return month >= sunday ? month : undefined;
}
