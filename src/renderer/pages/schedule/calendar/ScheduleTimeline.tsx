/*
 * Lists runs and planned times as rows, reading past runs week by week as they are scrolled to.
 * Weeks in view are added to the wanted set, which enables their queries; the answers make new
 * rows, and RowsInTime reports the view again. Planned times reach a number of days ahead that
 * grows near the end. A jump to a day whose week is unread is kept as a target and repeated as
 * rows arrive.
 */
import { cronToSchedule } from "@korvane/protocol";
import { type UseQueryResult, useQueries } from "@tanstack/react-query";
import { type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { monthOf, startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { runsInSpanQuery } from "../service/scheduleQueries.ts";
import type { CalendarViewHandle, CalendarViewProps } from "./CalendarViewProps.ts";
import { endOfWeek, sundaysOf } from "./calendarMonths.ts";
import { RowsInTime, type RowsInTimeHandle } from "./RowsInTime.tsx";
import { RunsFailure } from "./RunsFailure.tsx";
import { TimelineEntry } from "./TimelineEntry.tsx";
import { daysUntilEndOf, firstRowOf, type TimelineRow, timelineRows, weekKeyOf } from "./timelineRows.ts";

const FEWEST_DAYS_AHEAD = 30;
const MORE_DAYS = 30;
/** Beyond the end of the month that is shown. */
const EXTRA_DAYS = 14;
const NEAR_THE_END = 5;
const OVERSCAN = 3;

/**
 * Keeps just the fields used here, so that a change in the fetch status, say, makes no new rows.
 * It stands outside the component because a new function at each render would make useQueries
 * combine again.
 */
const partsOf = <Data,>(results: UseQueryResult<Data>[]) =>
  results.map(({ data, isError, refetch }) => ({ data, isError, refetch }));

/** What ran and what will run, line by line. */
export function ScheduleTimeline(props: CalendarViewProps & { ref: Ref<CalendarViewHandle> }) {
  const { ref, tasks, now, firstMonth, activeMonth, onMonthInView, onChoose } = props;
  const { t } = useTranslation("schedule");
  const rowsRef = useRef<RowsInTimeHandle>(null);
  // With 40 days until the end of the month this gives 54; with 10 it would be 24, so the minimum
  // of 30 applies.
  const daysNeededFor = (month: Date) => Math.max(daysUntilEndOf(month, now) + EXTRA_DAYS, FEWEST_DAYS_AHEAD);
  // It never shrinks: goTo takes the larger number and noteView adds to it. Rows that are already
  // listed ahead don't vanish on a jump back.
  const [daysAhead, setDaysAhead] = useState(() => daysNeededFor(activeMonth));
  /** The weeks that have come into view. The others are read when they do. */
  const [wanted, setWanted] = useState<ReadonlySet<string>>(new Set());
  /** The day to go to, for as long as its rows are missing. */
  const target = useRef<Date | null>(activeMonth);

  // A number, so that the weeks are rebuilt when the day turns and not at each new minute.
  const today = startOfDay(now).getTime();
  // The end is tomorrow, the first day left out, so the last week is the one that holds today.
  const weeks = useMemo(
    () =>
      sundaysOf({ first: firstMonth, end: startOfDay(new Date(today), 1) }).map((from) => ({
        key: weekKeyOf(from),
        from,
        to: endOfWeek(from),
      })),
    [firstMonth, today],
  );
  // In the same order as the weeks: the rows and answerFor both match the two by index.
  const answers = useQueries({
    queries: weeks.map((week) => ({ ...runsInSpanQuery(week), enabled: wanted.has(week.key) })),
    combine: partsOf,
  });
  const rows = useMemo(
    () =>
      timelineRows(
        tasks,
        weeks.map((week, index) => ({ ...week, runs: answers[index]?.data })),
        now,
        startOfDay(now, daysAhead),
      ),
    [tasks, weeks, answers, now, daysAhead],
  );

  // Meant for unread rows, whose key is that of their week. Where no week matches, the index is -1
  // and the result undefined.
  const answerFor = ({ key }: TimelineRow) => answers[weeks.findIndex((week) => week.key === key)];

  // Scrolling to an unread row brings its week into view, which has it read. The target stays set
  // meanwhile, and the effect below scrolls again once the rows have changed, until an entry is
  // reached.
  function goToTarget(): void {
    const index = target.current ? firstRowOf(target.current, rows) : -1;
    const row = rows[index];
    if (!row) return;
    rowsRef.current?.scrollTo(index);
    // A week that can't be read mustn't call the reader back to it.
    if (row.kind === "entry" || answerFor(row)?.isError) target.current = null;
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rows may hold the target
  useLayoutEffect(goToTarget, [rows]);

  useImperativeHandle(ref, () => ({
    goTo(day) {
      target.current = startOfDay(day);
      // Rows change later, if at all. The call below therefore also tries with the present ones,
      // which is enough when the day is already listed.
      setDaysAhead((days) => Math.max(days, daysNeededFor(day)));
      goToTarget();
    },
  }));

  function noteView(first: number, last: number): void {
    const unread = rows.slice(first, last + 1).flatMap((row) => (row.kind === "unread" ? row.key : []));
    // Without this check each report would set a new Set and render again, even when its weeks are
    // wanted already.
    if (unread.some((key) => !wanted.has(key))) setWanted(new Set([...wanted, ...unread]));
    // Growth needs an enabled task that repeats. Otherwise more days might add no rows, the end
    // would stay near, and each report would ask for more without end.
    const repeats = tasks.some(({ status, cron }) => status === "enabled" && cron && cronToSchedule(cron));
    if (repeats && last >= rows.length - NEAR_THE_END) setDaysAhead(daysAhead + MORE_DAYS);
    // The month is taken from the first entry in view, as headings and unread weeks don't count.
    // While a target is pending nothing is reported, so rows passed on the way can't replace the
    // month that was asked for.
    const top = rows.slice(first, last + 1).find(({ kind }) => kind === "entry");
    if (top && !target.current) onMonthInView(monthOf(new Date(top.until)));
  }

  function drawRow(row: TimelineRow) {
    if (row.kind === "upcoming") {
      return <h2 className="px-6 pt-4 font-semibold text-sm">{t("upcoming")}</h2>;
    }
    if (row.kind === "entry") return <TimelineEntry {...row} now={now} onChoose={onChoose} />;
    // What is left is an unread week. Its retry reads that week alone.
    const answer = answerFor(row);
    return answer?.isError ? <RunsFailure className="h-full" onRetry={answer.refetch} /> : <LoadingState />;
  }

  // Must stay below the hooks, which have to run in the same order whether there are rows or not.
  if (rows.length === 0) {
    return <p className="py-16 text-center text-muted-foreground text-sm">{t("noPlannedTasks")}</p>;
  }
  return (
    <RowsInTime
      ref={rowsRef}
      rows={rows}
      first={[Math.max(firstRowOf(activeMonth, rows), 0)]}
      overscan={OVERSCAN}
      label={t("timelineViewAriaLabel")}
      onView={noteView}
      drawRow={drawRow}
    />
  );
}
