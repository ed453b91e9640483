import { describeCron } from "@korvane/protocol";
import type { Wording } from "../../ground/model/wording.ts";
import { withListedDays } from "./CronSchedule.ts";

const ALL_DAYS = 31;

/**
 * As the task's page says it, but with every day and hour, since that is what is allowed. What can't be worded stands for
 * itself.
 */
export function cronInWords(cron: string, say: Wording): string {
  const [, step] = /^\*\/(\d+) \* \* \* \*$/.exec(cron) ?? [];
  // Any other step isn't kept over the full hour: "*/25" runs at 0, 25 and 50 minutes.
  if (60 % Number(step) === 0) return say("tasks.everyMinutes", { count: Number(step) });
  const [, ...date] = /^(\d+) (\d+) (\d+) (\d+) \*$/.exec(cron) ?? [];
  if (date.length > 0) return yearlyInWords(date.map(Number), say);
  const [minute, hours = "", ...days] = withListedDays(cron).split(" ");
  const times = hours.split(",").map((hour) => [minute, hour, ...days].join(" "));
  const words = times.map((time) => describeCron(time, (key, values) => say(`schedule.${key}`, values), ALL_DAYS));
  return words.some((text) => times.includes(text)) ? cron : words.join(", ");
}

function yearlyInWords([minute = 0, hour = 0, day = 1, month = 1]: number[], say: Wording): string {
  // 2024 has a 29 February.
  const time = new Date(2024, month - 1, day, hour, minute);
  const written = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(say("tasks.language"), options).format(time);
  return say("tasks.yearly", {
    date: written({ day: "numeric", month: "long" }),
    time: written({ hour: "2-digit", minute: "2-digit", hourCycle: "h23" }),
  });
}
