import { expect, onTestFinished, test, vi } from "vitest";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { sundaysOf, weeksBetween, weeksInViewFor } from "./calendarMonths.ts";
import { firstRowOf, timelineRows } from "./timelineRows.ts";

const local = (month: number, day: number, hour = 0) => new Date(2027, month - 1, day, hour);

test("the timeline goes from week to week, over those still to be read, into what is planned", () => {
  const now = local(4, 14, 12);
  vi.useFakeTimers({ now });
  onTestFinished(() => void vi.useRealTimers());
  const task = { id: "a", name: "A", status: "enabled", cron: "0 18 * * *", nextExecutionTime: null };
  const run = { taskId: "a", status: "success", triggeredAt: local(4, 14, 9).toISOString() };
  const week = (day: number, runs?: object[]) => ({
    key: `week ${day}`,
    to: new Date(local(4, day + 7).getTime() - 1),
    runs: runs as [],
  });
  const weeks = [week(-2, []), week(4), week(11, [run, { ...run, triggeredAt: local(4, 14, 10).toISOString() }])];
  const rows = timelineRows([task as ScheduledTaskItem], weeks, now, local(4, 15));
  expect(rows.map((row) => (row.kind === "entry" ? [row.entry.date, row.showsDay, row.height] : row.kind))).toEqual([
    "unread",
    ["2027-04-14", true, 68],
    ["2027-04-14", false, 92],
    "upcoming",
    ["2027-04-14", false, 92],
    ["2027-04-15", true, 92],
  ]);
  expect([local(4, 1), local(4, 14), local(4, 15), local(5, 1)].map((day) => firstRowOf(day, rows))).toEqual([
    0, 1, 5, -1,
  ]);
});

test("the grid's weeks run from Sunday to Sunday, also over a change of the clocks", () => {
  const sundays = sundaysOf({ first: local(1, 1), end: local(13, 1) });
  expect([sundays[0], sundays.length, sundays.every((day) => day.getDay() === 0 && day.getHours() === 0)]).toEqual([
    ...[new Date(2026, 11, 27), 53, true],
  ]);
  expect(sundays.map((day) => weeksBetween(local(1, 1 - 5), day))).toEqual([...sundays.keys()]);
});

test("on a month's last Saturday, tomorrow's week is in view", () => {
  expect([local(1, 29), local(1, 30), local(1, 31)].map((day) => weeksInViewFor(day, local(1, 1)))).toEqual([
    [0, 4],
    [0, 5],
    [0, 5],
  ]);
});
