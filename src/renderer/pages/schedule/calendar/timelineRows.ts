import type { CronTaskExecution } from "@korvane/protocol";
import { startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { expandTaskOccurrences, pastOccurrences, type ScheduleTimelineEntry } from "../model/occurrences.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { RowInTime } from "./RowsInTime.tsx";

/** A week that is over, or has begun. */
export interface RunWeek {
  key: string;
  to: Date;
  /** Undefined until they are read. */
  runs: readonly CronTaskExecution[] | undefined;
}

export type TimelineRow = RowInTime & {
  /** An entry's time, or the end of a week. */
  until: number;
} & (
    | { kind: "entry"; entry: ScheduleTimelineEntry; isUpcoming: boolean; showsDay: boolean }
    /** Stands for what ran in a week that is still to be read. */
    | { kind: "unread" }
    | { kind: "upcoming" }
  );

const ENTRY_PX = 68;
const DAY_GAP_PX = 24;
const SEPARATOR_PX = 52;

/** What ran, week by week, and then what will run until that day. */
export function timelineRows(
  tasks: readonly ScheduledTaskItem[],
  weeks: readonly RunWeek[],
  now: Date,
  lastDay: Date,
): TimelineRow[] {
  const rows: TimelineRow[] = weeks.flatMap((week): TimelineRow[] =>
    week.runs
      ? entryRows(pastOccurrences(tasks, week.runs), false)
      : [{ kind: "unread", isPassing: true, key: week.key, height: ENTRY_PX, until: week.to.getTime() }],
  );
  const planned = expandTaskOccurrences(tasks, now, lastDay).filter(({ timestamp }) => timestamp >= now.getTime());
  if (planned.length === 0) return rows;
  const lastPast = rows.at(-1);
  // Today's label stands on what has run already.
  const dayBefore = lastPast?.kind === "entry" ? lastPast.entry.date : undefined;
  const separator = { kind: "upcoming", key: "upcoming", height: SEPARATOR_PX, until: now.getTime() } as const;
  return [...rows, separator, ...entryRows(planned, true, dayBefore)];
}

/** The first row from that day on, or a week that may hold it. -1 while there is none. */
export function firstRowOf(day: Date, rows: readonly TimelineRow[]): number {
  return rows.findIndex(({ kind, until }) => kind !== "upcoming" && until >= day.getTime());
}

export function daysUntilEndOf(month: Date, now: Date): number {
  const end = new Date(month.getFullYear(), month.getMonth() + 1, 1).getTime();
  return Math.ceil((end - startOfDay(now).getTime()) / 86_400_000);
}

function entryRows(entries: ScheduleTimelineEntry[], isUpcoming: boolean, dayBefore?: string): TimelineRow[] {
  return entries.map((entry, index) => {
    const { taskId, timestamp, date } = entry;
    const opensDay = date !== (index > 0 ? entries[index - 1]?.date : dayBefore);
    const closesDay = date !== entries[index + 1]?.date;
    return {
      kind: "entry",
      entry,
      isUpcoming,
      showsDay: opensDay,
      until: timestamp,
      key: `${isUpcoming ? "plan" : "run"}:${taskId}:${timestamp}`,
      height: ENTRY_PX + (closesDay ? DAY_GAP_PX : 0),
    };
  });
}

export const weekKeyOf = (sunday: Date): string => `week:${formatDate(sunday)}`;
