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
  const [day, today, dayBefore] = [instant, now, now - DAY_MS].map(format);
  if (day === today) return clock;
  if (day === dayBefore) return `${yesterday} ${clock}`;
  const year = day?.slice(-4) === today?.slice(-4) ? undefined : "numeric";
  return `${dateFormat(language, { timeZone, year, month: "short", day: "numeric" }).format(instant)} ${clock}`;
}
