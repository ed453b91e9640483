/*
 * Words a message's age more coarsely the older it is: minutes, time of day, yesterday, then the
 * date, in local time.
 */
import type { Translate } from "../../i18n/i18n.ts";
import { isSameDay } from "../../ui-kit/date/calendarDays.ts";
import { dayBefore } from "./InboxFilter.ts";

const MINUTE_MS = 60_000;

export function relativeTimeOf(createdAt: number, now: number, t: Translate<"inbox">): string {
  // Rounded down, so 119 seconds are 1 minute. A time ahead of `now` gives a negative number and
  // reads as just now.
  const minutes = Math.floor((now - createdAt) / MINUTE_MS);
  if (minutes < 1) return t("timeJustNow");
  // Asked before the calendar day: 23:50 seen at 00:10 is 20 minutes ago, not yesterday.
  if (minutes < 60) return t("timeMinutesAgo", { count: minutes });
  const date = new Date(createdAt);
  const time = date.toTimeString().slice(0, 5);
  if (isSameDay(date, new Date(now))) return time;
  if (isSameDay(date, dayBefore(now, 1))) return t("timeYesterday", { time });
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return year === new Date(now).getFullYear()
    ? t("timeSameYear", { month, day, time })
    : t("timePastYear", { year, month, day });
}
