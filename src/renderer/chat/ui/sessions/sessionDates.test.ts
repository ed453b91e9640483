import { expect, test } from "vitest";
import { formatSessionTime, groupSessionsByDate } from "./sessionDates.ts";

const now = new Date("2026-03-14T15:00");

test.each([
  ["2026-03-14T00:00", "today", "00:00"],
  ["2026-03-14T09:05", "today", "09:05"],
  ["2026-03-13T23:59", "thisWeek", "3/13"],
  ["2026-03-07T00:00", "thisWeek", "3/07"],
  ["2026-03-06T23:59:59", "earlier", "3/06"],
  ["unreadable", "earlier", ""],
])("a session of %s belongs under %s", (updatedAt, group, shown) => {
  const [open, archived] = [
    { updatedAt, archived: false },
    { updatedAt, archived: true },
  ];
  expect(groupSessionsByDate([open, archived], now)).toMatchObject({ [group]: [open], archived: [archived] });
  expect(formatSessionTime(updatedAt, now)).toBe(shown);
});
