/*
 * Checks that schedules and cron texts turn into each other and read alike in words, and that the
 * calendar splits its entries at the present moment. The first cases go back and forth through the
 * protocol package. The later ones build tasks and local dates with two small helpers and hand
 * them to the functions that expand plans and merge them with runs. The last one also reads the
 * date labels, as it has the clock stopped.
 */
import { cronToSchedule, describeCron, describeSchedule, scheduleToCron, type TaskSchedule } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { bindTranslate } from "../../../i18n/i18n.ts";
import { expandTaskOccurrences, occurrencesBetween } from "./occurrences.ts";
import { formatFirstRunTime, monthTitle, shortDay } from "./scheduleDates.ts";

const t = bindTranslate("schedule", "en");
const time = "08:00";

// Days are given out of order, as [5, 1], to show that the cron has them sorted, as 1,5.
test.each<[TaskSchedule, string | null, string]>([
  [{ type: "daily", time }, "0 8 * * *", "Daily at 08:00"],
  [{ type: "weekly", weekDays: [5, 1], time: "09:05" }, "5 9 * * 1,5", "Every Mon/Fri at 09:05"],
  [{ type: "weekly", weekDays: [1, 2, 3, 4, 5], time }, "0 8 * * 1,2,3,4,5", "Weekdays at 08:00"],
  [{ type: "weekly", weekDays: [0, 1, 2, 6], time }, "0 8 * * 0,1,2,6", "4 days a week at 08:00"],
  [{ type: "monthly", monthDays: [15, 1], time: "18:30" }, "30 18 1,15 * *", "Monthly on 1/15 at 18:30"],
  [{ type: "interval", every: 2, unit: "hour" }, "0 */2 * * *", "Every 2 hours"],
  [{ type: "manual" }, null, "Manual trigger"],
])("%j is stored, read and described", (schedule, cron, words) => {
  expect([scheduleToCron(schedule), describeSchedule(schedule, t), describeCron(cron, t)]).toEqual([
    cron,
    words,
    words,
  ]);
  expect(scheduleToCron(cronToSchedule(cron) ?? schedule)).toBe(cron);
});

test("every day of the week or month is daily, Sunday is also 7, and each hour is an interval of one", () => {
  const all = (count: number) => Array.from({ length: count }, (_, index) => index);
  expect(scheduleToCron({ type: "weekly", weekDays: all(7), time })).toBe("0 8 * * *");
  expect(scheduleToCron({ type: "monthly", monthDays: all(31), time })).toBe("0 8 * * *");
  // Extra spaces don't matter, and 7 and 0 fall together into a single Sunday.
  expect(cronToSchedule(" 0 8  * * 7,1,0 ")).toEqual({ type: "weekly", weekDays: [0, 1], time });
  expect(cronToSchedule("0 * * * *")).toEqual({ type: "interval", every: 1, unit: "hour" });
});

// Some are sound crons that need more than one schedule has, such as two times a day; others are
// out of range, as 60 minutes, or have four or six fields.
test.each(
  "30 9 * * 1-5|*/5 * * * *|0 9,18 * * *|0 8 1 * 1|0 8 * 6 *|0 8 * * mon|0 8 * * 1,8|0 8 0,5 * *|60 8 * * *|0 */0 * * *|0 */30 * * *|15 */2 * * *|0 8 * *|0 0 8 * * *".split(
    "|",
  ),
)("%s says what no schedule can hold, and stands for itself", (cron) => {
  expect([cronToSchedule(cron), describeCron(cron, t)]).toEqual([null, cron]);
});

const task = (id: string, cron: string | null, fields = {}) =>
  ({ id, name: id, status: "enabled", cron, nextExecutionTime: null, ...fields }) as const;
const local = (day: number, hour = 0, minute = 0) => new Date(2027, 3, day, hour, minute);

test("planned times follow each schedule, and an uneven interval starts anew at midnight", () => {
  const labels = (planned: ReturnType<typeof task>, from = 29, to = from) =>
    expandTaskOccurrences([planned], local(from, 12), local(to, 12)).map(({ timeLabel }) => timeLabel);
  const next = { nextExecutionTime: local(29, 10).toISOString() };
  // The next run at 10:00 sets the phase: 10 % 3 is 1, so the hours are 1, 4, 7 and so on.
  expect(labels(task("a", "0 */3 * * *", next)).join()).toBe("01:00,04:00,07:00,10:00,13:00,16:00,19:00,22:00");
  // 24 % 7 isn't 0, so the next run's hour is ignored: after 21:00 comes 00:00, three hours later.
  expect(labels(task("a", "0 */7 * * *", next), 29, 30).join()).toBe("00:00,07:00,14:00,21:00,00:00,07:00,14:00,21:00");
  expect(labels(task("a", "0 8 31 * *"), 1, 30)).toEqual([]);
  expect(labels(task("a", "0 8 * * 4"), 1, 30)).toHaveLength(5);
  // No schedule holds this cron, so the one entry is the next run, at 10:00, and not the 10:05
  // that the cron says.
  expect(labels(task("a", "5 10 * * 1-5", next), 1, 30)).toEqual(["10:00"]);
  expect(labels(task("a", "0 8 * * *", { status: "disabled" }))).toEqual([]);
});

test("before now there are only runs, from now on only plans, and runs of deleted tasks are gone", () => {
  vi.useFakeTimers({ now: local(15, 12) });
  onTestFinished(() => void vi.useRealTimers());
  const run = (taskId: string, day: number, status: string) => ({
    taskId,
    status,
    triggeredAt: local(day, 9, 30).toISOString(),
  });
  const runs = [run("paused", 15, "skipped"), run("gone", 15, "success"), run("paused", 14, "startup_failed")];
  // Its next run is on the 17th, so the plans for 18:00 on the 15th and 16th are dropped.
  const doneFurtherEast = task("done", "0 18 * * *", { nextExecutionTime: local(17, 18).toISOString() });
  const tasks = [task("paused", "0 18 * * *", { status: "disabled" }), task("twice", "0 */12 * * *"), doneFurtherEast];
  // Midnight of the 15th is past and left out, but 12:00 is exactly now and stays. The 16th is
  // expanded as a whole day, so its 12:00 is there although `to` is its midnight.
  expect(
    occurrencesBetween(tasks, runs, local(14), local(16)).map((it) => [it.date, it.timeLabel, it.taskId, it.status]),
  ).toEqual([
    ["2027-04-14", "09:30", "paused", "failed"],
    ["2027-04-15", "09:30", "paused", "skipped"],
    ["2027-04-15", "12:00", "twice", "planned"],
    ["2027-04-16", "00:00", "twice", "planned"],
    ["2027-04-16", "12:00", "twice", "planned"],
  ]);
  const firstRun = (day: number) => formatFirstRunTime(local(day, 14, 30).toISOString(), t, "en");
  expect([15, 16, 17].map(firstRun)).toEqual(["Today 14:30", "Tomorrow 14:30", "Apr 17 14:30"]);
  expect([monthTitle(local(1), "zh-CN"), shortDay(local(1), "zh-CN")]).toEqual(["4月 2027年", "4月1日"]);
});
