import { dateFormat } from "../../../i18n/dateFormat.ts";

const DAY_MS = 86_400_000;

interface TimeOptions {
  now: number;
  language: string;
  /** The word for it. */
  yesterday: string;
  timeZone?: string;
}

/** "17:54", "Yesterday 23:50", "Dec 21 09:05"; the year only when it is another one. */
export function formatMessageSentTime(instant: number, { now, language, yesterday, timeZone }: TimeOptions): string {
  const clock = dateFormat(language, { timeZone, hour: "2-digit", minute: "2-digit", hourCycle: "h23" }).format(
    instant,
  );
  const { format } = dateFormat("en-US", { timeZone, year: "numeric", month: "numeric", day: "numeric" });
  const [day, today] = [new Date(format(instant)), new Date(format(now))];
  // Rounded, since a day on which the clocks change hasn't 24 hours.
  const daysAgo = Math.round((today.getTime() - day.getTime()) / DAY_MS);
  if (daysAgo === 0) return clock;
  if (daysAgo === 1) return `${yesterday} ${clock}`;
  const year = day.getFullYear() === today.getFullYear() ? undefined : "numeric";
  return `${dateFormat(language, { timeZone, year, month: "short", day: "numeric" }).format(instant)} ${clock}`;
}
