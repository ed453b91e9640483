import { type CronTaskExecution, type CronTaskSummary, cronToSchedule, type TaskSchedule } from "@korvane/protocol";
import { range } from "es-toolkit";
import { startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { clockLabel } from "./scheduleDates.ts";

/** One time that a task runs or has run. */
export interface ScheduleTimelineEntry {
  taskId: string;
  taskName: string;
  /** Like "2026-12-21", in local time. */
  date: string;
  timeLabel: string;
  timestamp: number;
  status: "planned" | "queued" | "running" | "done" | "failed" | "skipped" | "cancelled";
}

type Task = Pick<CronTaskSummary, "id" | "name" | "status" | "cron" | "nextExecutionTime">;
type Run = Pick<CronTaskExecution, "taskId" | "status" | "triggeredAt">;

const RUN_STATUSES: Record<string, ScheduleTimelineEntry["status"]> = {
  queued: "queued",
  pending: "queued",
  running: "running",
  failed: "failed",
  startup_failed: "failed",
  skipped: "skipped",
  cancelled: "cancelled",
};

/** The planned times of the enabled tasks, from the day of `from` to the day of `to`. */
export function expandTaskOccurrences(tasks: readonly Task[], from: Date, to: Date): ScheduleTimelineEntry[] {
  const scheduled = tasks.flatMap((task) =>
    task.status === "enabled" && task.cron ? { task, schedule: cronToSchedule(task.cron) } : [],
  );
  const entries: ScheduleTimelineEntry[] = [];
  for (let day = startOfDay(from); day <= to; day = startOfDay(day, 1)) {
    for (const { task, schedule } of scheduled) {
      for (const time of timesOn(day, schedule, task.nextExecutionTime)) entries.push(entryOf(task, time, "planned"));
    }
  }
  return inOrder(entries);
}

/** Runs of tasks that are gone have no name, and are left out. */
export function pastOccurrences(tasks: readonly Task[], runs: readonly Run[]): ScheduleTimelineEntry[] {
  const tasksById = new Map(tasks.map((task) => [task.id, task]));
  const entries = runs.flatMap(({ taskId, status, triggeredAt }) => {
    const task = tasksById.get(taskId);
    return task ? entryOf(task, new Date(triggeredAt), RUN_STATUSES[status] ?? "done") : [];
  });
  return inOrder(entries);
}

/** What ran on the days from `from` to `to` and, from now on, what will run. A past day never shows its plan. */
export function occurrencesBetween(
  tasks: readonly Task[],
  runs: readonly Run[],
  from: Date,
  to: Date,
): ScheduleTimelineEntry[] {
  const now = Date.now();
  const planned = to.getTime() < now ? [] : expandTaskOccurrences(tasks, new Date(Math.max(now, from.getTime())), to);
  // What has been done further east comes once more after a journey west, without a run.
  const firstTimes = new Map(
    tasks.map(({ id, nextExecutionTime }) => [id, Math.max(now, Date.parse(nextExecutionTime ?? "") || 0)]),
  );
  const isToCome = ({ taskId, timestamp }: ScheduleTimelineEntry) => timestamp >= (firstTimes.get(taskId) ?? now);
  return [...pastOccurrences(tasks, runs), ...planned.filter(isToCome)];
}

/** Of a cron that no schedule can hold, only the next time is known. */
function timesOn(day: Date, schedule: TaskSchedule | null, nextTime: string | null): Date[] {
  const at = (hour: number, minute: number) => new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute);
  const next = nextTime ? new Date(nextTime) : undefined;
  if (!schedule) return next && startOfDay(next).getTime() === day.getTime() ? [next] : [];
  if (schedule.type === "manual") return [];
  if (schedule.type === "interval") {
    return hoursOfInterval(schedule.every, next?.getHours()).map((hour) => at(hour, next?.getMinutes() ?? 0));
  }
  if (schedule.type === "weekly" && !schedule.weekDays.includes(day.getDay())) return [];
  if (schedule.type === "monthly" && !schedule.monthDays.includes(day.getDate())) return [];
  const [hour = 0, minute = 0] = schedule.time.split(":").map(Number);
  return [at(hour, minute)];
}

function entryOf({ id, name }: Task, time: Date, status: ScheduleTimelineEntry["status"]): ScheduleTimelineEntry {
  const names = { taskId: id, taskName: name };
  return { ...names, date: formatDate(time), timeLabel: clockLabel(time), timestamp: time.getTime(), status };
}

const inOrder = (entries: ScheduleTimelineEntry[]) => entries.sort((a, b) => a.timestamp - b.timestamp);

/** The hours of a day at which an interval runs. Like its cron it starts anew at midnight, where 24 isn't a multiple. */
const hoursOfInterval = (every: number, anchorHour = 0) => range(24 % every === 0 ? anchorHour % every : 0, 24, every);
