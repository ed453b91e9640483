/*
 * Checks what cron texts mean as moments in a zone, which texts are refused, and how they are
 * rewritten for the task's page. The moments are fixed, so these cases don't depend on the clock
 * of the machine.
 */
import { expect, test } from "vitest";
import { asPageWrites, CronSchedule, CronSyntaxError } from "./CronSchedule.ts";
import { TimeZone } from "./TimeZone.ts";

// The zone applies only to the cron text; the other times are in UTC. At +05:45, 10:00 is 15:45 in
// Kathmandu, so the next fifth hour there is 20:00, which is 14:15 here.
test.each<[cron: string, zone: string, from: string, ...next: string[]]>([
  ["0 8 * * *", "Asia/Shanghai", "2027-01-01T00:00", "2027-01-02T00:00", "2027-01-03T00:00"],
  ["5 9 * * 1,3", "UTC", "2027-01-01T00:00", "2027-01-04T09:05", "2027-01-06T09:05", "2027-01-11T09:05"],
  ["30 18 15,31 * *", "UTC", "2027-04-01T00:00", "2027-04-15T18:30", "2027-05-15T18:30", "2027-05-31T18:30"],
  ["0 */5 * * *", "Asia/Kathmandu", "2027-01-01T10:00", "2027-01-01T14:15", "2027-01-01T18:15"],
  ["0 */24 * * *", "UTC", "2027-01-01T00:00", "2027-01-02T00:00"],
  ["10/20 9-17/8 * * *", "UTC", "2027-01-01T09:30", "2027-01-01T09:50", "2027-01-01T17:10"],
  ["0 0 * FEB sat-sun", "UTC", "2027-01-01T00:00", "2027-02-06T00:00", "2027-02-07T00:00", "2027-02-13T00:00"],
  ["0 0 * * 7", "UTC", "2027-01-01T00:00", "2027-01-03T00:00"],
  ["0 8 1 * 1", "UTC", "2027-03-28T00:00", "2027-03-29T08:00", "2027-04-01T08:00", "2027-04-05T08:00"],
  ["0 0 29 2 *", "UTC", "2096-03-01T00:00", "2104-02-29T00:00"],
  // The clocks jump from 02:00 to 03:00.
  ["30 2 * * *", "America/New_York", "2027-03-13T12:00", "2027-03-14T07:30", "2027-03-15T06:30"],
  ["30 2 * * *", "America/New_York", "2027-03-14T07:10", "2027-03-14T07:30"],
  ["0 * * * *", "America/New_York", "2027-03-14T06:00", "2027-03-14T07:00", "2027-03-14T08:00"],
  ["0 0 * * *", "America/Santiago", "2027-09-04T12:00", "2027-09-05T04:00", "2027-09-06T03:00"],
  // The hour from 02:00 comes twice.
  ["30 2 * * *", "Europe/Berlin", "2027-10-30T12:00", "2027-10-31T00:30", "2027-11-01T01:30"],
  ["*/30 * * * *", "Europe/Berlin", "2027-10-31T00:00", "2027-10-31T00:30", "2027-10-31T01:00", "2027-10-31T01:30"],
])("%s in %s after %s", (cron, zone, from, ...expected) => {
  // The start itself never counts: 00:00 is 08:00 in Shanghai, yet the first row expects the day
  // after.
  let moment = Date.parse(`${from}Z`);
  const times = expected.map(() => {
    // Each time found is where the next search starts. A null becomes 0, which shows up as 1970
    // and fails the comparison.
    moment = new CronSchedule(cron).nextAfter(moment, new TimeZone(zone)) ?? 0;
    return new Date(moment).toISOString().slice(0, 16);
  });
  expect(times).toEqual(expected);
});

// The first two have four and six fields. The others have five, with one bad item: "someday" is
// found in no word list and ends up as -1, and "1," leaves an empty item.
test.each([
  "0 8 * *",
  "0 0 8 * * *",
  "60 8 * * *",
  "0 */0 * * *",
  "0 9-5 * * *",
  "0 8 0 * *",
  "0 8 * * 8",
  "0 8 * * someday",
  "0 8 1, * *",
  "-1 8 * * *",
])("%s is refused", (cron) => {
  expect(() => new CronSchedule(cron)).toThrow(CronSyntaxError);
});

test.each([
  ["0 9 * * Mon,WED", "0 9 * * 1,3"],
  ["0 9 * * 0-6", "0 9 * * *"],
  ["0 9 1-3 * *", "0 9 1,2,3 * *"],
  // A day that is either of them, and several hours, have no form there.
  ["0 9 1-7 * 1", "0 9 1-7 * 1"],
  ["0 9-17 * * 1-5", "0 9-17 * * 1-5"],
])("%s is written as the task's page would: %s", (cron, written) => {
  expect(asPageWrites(cron)).toBe(written);
});

test("an unknown time zone is the system's", () => {
  expect(new TimeZone("Mars/Olympus").name).toBe(new TimeZone().name);
});
