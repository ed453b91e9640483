/*
 * Checks the wording of a message's time against fixed instants, so the results don't depend on
 * the day of the run. The cases cover a change of day, of year and of language, a day of 23 hours,
 * and the system's own time zone when none is given.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { formatMessageSentTime } from "./formatMessageSentTime.ts";

test.each([
  ["2026-03-01T16:05Z", "en", "00:05"],
  ["2026-03-01T15:50Z", "en", "Yesterday 23:50"],
  ["2025-12-31T17:00Z", "en", "Jan 1 01:00"],
  ["2025-01-20T01:00Z", "en", "Jan 20, 2025 09:00"],
  ["2025-01-20T01:00Z", "zh-CN", "2025年1月20日 09:00"],
])("%s reads in %s, ten minutes after midnight in Shanghai, as %s", (sent, language, expected) => {
  const options = { now: Date.parse("2026-03-01T16:10Z"), language, yesterday: "Yesterday", timeZone: "Asia/Shanghai" };
  expect(formatMessageSentTime(Date.parse(sent), options)).toBe(expected);
});

test("after a Sunday of 23 hours, just that is yesterday", () => {
  // In Berlin the clocks go forward on March 28, 2027. The second message is therefore only 23
  // hours and 40 minutes old, yet two calendar days back.
  const now = Date.parse("2027-03-29T00:30+02:00");
  const shown = ["2027-03-28T14:00+02:00", "2027-03-27T23:50+01:00"].map((sent) =>
    formatMessageSentTime(Date.parse(sent), { now, language: "en", yesterday: "Yesterday", timeZone: "Europe/Berlin" }),
  );
  expect(shown).toEqual(["Yesterday 14:00", "Mar 27 23:50"]);
});

test("on a journey, the time is that of the place", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const now = Date.parse("2026-03-01T16:10Z");
  const shown = ["Asia/Shanghai", "Europe/Berlin"].map((zone) => {
    // The zone changes between two calls with equal options, so a formatter kept from the first
    // call would give 00:10 twice.
    vi.stubEnv("TZ", zone);
    return formatMessageSentTime(now, { now, language: "en", yesterday: "Yesterday" });
  });
  expect(shown).toEqual(["00:10", "17:10"]);
});
