/*
 * Turns a schedule, or the cron text behind it, into one translated sentence. `describeCron`
 * parses first and falls back to the raw text, then shares `describeSchedule` with callers that
 * already hold a schedule. Weekly and monthly days are sorted before they reach their helpers,
 * which choose between naming all days, listing a few, or giving just the number.
 */
import { ascending, cronToSchedule, type TaskSchedule } from "./TaskSchedule.ts";

type Weekday = "Sunday" | "Monday" | "Tuesday" | "Wednesday" | "Thursday" | "Friday" | "Saturday";
type TextKey =
  | "manualTrigger"
  | `scheduleText${"Daily" | "Workdays" | "WeeklyDays" | "WeeklyCount" | "MonthlyDays" | "MonthlyCount"}AtTime`
  | "scheduleTextIntervalHours"
  | `weekday${Weekday}Short`;
/** Reads the texts of `schedule.json`. One with a `count` has a form for each number. */
type T = (key: TextKey, values?: Record<string, string | number>) => string;

/**
 * Compared with the joined day list, so it must stay in ascending order without spaces.
 */
const WORKDAYS = "1,2,3,4,5";
const MOST_NAMED_DAYS = 3;

/** From Sunday on. */
export const WEEKDAYS = [
  { short: "weekdaySundayShort", narrow: "weekdaySundayNarrow" },
  { short: "weekdayMondayShort", narrow: "weekdayMondayNarrow" },
  { short: "weekdayTuesdayShort", narrow: "weekdayTuesdayNarrow" },
  { short: "weekdayWednesdayShort", narrow: "weekdayWednesdayNarrow" },
  { short: "weekdayThursdayShort", narrow: "weekdayThursdayNarrow" },
  { short: "weekdayFridayShort", narrow: "weekdayFridayNarrow" },
  { short: "weekdaySaturdayShort", narrow: "weekdaySaturdayNarrow" },
] as const;

/** More days than `mostNamed` are counted instead of named. */
export function describeSchedule(schedule: TaskSchedule, t: T, mostNamed = MOST_NAMED_DAYS): string {
  switch (schedule.type) {
    case "daily":
      return t("scheduleTextDailyAtTime", { time: schedule.time });
    case "weekly":
      return describeWeekly(ascending(schedule.weekDays), schedule.time, t, mostNamed);
    case "monthly":
      return describeMonthly(ascending(schedule.monthDays), schedule.time, t, mostNamed);
    case "interval":
      return t("scheduleTextIntervalHours", { count: schedule.every });
    case "manual":
      return t("manualTrigger");
  }
}

/** A cron that no schedule can hold stands for itself. */
export function describeCron(cron: string | null, t: T, mostNamed = MOST_NAMED_DAYS): string {
  const schedule = cronToSchedule(cron);
  // "0 9 * * 1-5" comes back unchanged, since ranges can't be parsed. A null cron parses as
  // manual, so the empty string only satisfies the type.
  return schedule ? describeSchedule(schedule, t, mostNamed) : (cron ?? "");
}

function describeWeekly(days: number[], time: string, t: T, mostNamed: number): string {
  const count = days.length;
  if (count === WEEKDAYS.length) return t("scheduleTextDailyAtTime", { time });
  // Tested before the count, or Monday to Friday would read as "5 days" under the default limit of
  // 3.
  if (days.join() === WORKDAYS) return t("scheduleTextWorkdaysAtTime", { time });
  if (count <= mostNamed) {
    // With the limit 3, [1, 3, 5] is named and [0, 1, 2, 3] is counted. A number outside 0 to 6 is
    // shown as it is.
    const names = days.map((day) => (WEEKDAYS[day] ? t(WEEKDAYS[day].short) : day));
    return t("scheduleTextWeeklyDaysAtTime", { days: names.join("/"), time });
  }
  return t("scheduleTextWeeklyCountAtTime", { count, time });
}

function describeMonthly(days: number[], time: string, t: T, mostNamed: number): string {
  const count = days.length;
  // Only a full list of 31 days reads as daily; 30 days are still counted.
  if (count === 31) return t("scheduleTextDailyAtTime", { time });
  if (count <= mostNamed) return t("scheduleTextMonthlyDaysAtTime", { days: days.join("/"), time });
  return t("scheduleTextMonthlyCountAtTime", { count, time });
}
