/*
 * Turns dates and stored times into the short labels of the schedule pages. Labels with a fixed
 * pattern are put together from `formatDate` and `clockLabel` and are the same in each language,
 * while the others leave the wording to the locale, with Chinese treated apart.
 */
import type { Translate } from "../../../i18n/i18n.ts";
import { isSameDay, startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";

// All of it in the machine's own time.

export const clockLabel = (date: Date): string => date.toTimeString().slice(0, 5);

/** Like "2026-12-21 08:00". */
export function nextRunText(time: string): string {
  const date = new Date(time);
  return `${formatDate(date)} ${clockLabel(date)}`;
}

/** Like "12-21 08:00". */
export function historyTime(time: string): string {
  const date = new Date(time);
  return `${formatDate(date, "MM-DD")} ${clockLabel(date)}`;
}

/** Like "Dec 21". */
export function shortDay(date: Date, language: string): string {
  return date.toLocaleDateString(language, { month: isChinese(language) ? "long" : "short", day: "numeric" });
}

export function fullDay(date: Date, language: string): string {
  return date.toLocaleDateString(language, { year: "numeric", month: "long", day: "numeric" });
}

export function monthTitle(month: Date, language: string): string {
  // The locale would put the year first in Chinese, so month and year are formatted apart and
  // joined as "4月 2027年".
  if (!isChinese(language)) return month.toLocaleDateString(language, { year: "numeric", month: "long" });
  const part = (options: Intl.DateTimeFormatOptions) => month.toLocaleDateString(language, options);
  return `${part({ month: "numeric" })} ${part({ year: "numeric" })}`;
}

/** Like "Tomorrow 08:00". Empty for a task that has no next run. */
export function formatFirstRunTime(time: string | null, t: Translate<"schedule">, language: string): string {
  if (!time) return "";
  const [date, now] = [new Date(time), new Date()];
  // With h23 midnight is 00:00, also in languages that count to twelve.
  const clock = date.toLocaleTimeString(language, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });
  if (isSameDay(date, now)) return t("todayAtTime", { time: clock });
  // Calendar days count here, not 24 hours: at 23:00, a run at 00:30 is already tomorrow's.
  if (isSameDay(date, startOfDay(now, 1))) return t("tomorrowAtTime", { time: clock });
  return `${shortDay(date, language)} ${clock}`;
}

const isChinese = (language: string) => language.startsWith("zh");
