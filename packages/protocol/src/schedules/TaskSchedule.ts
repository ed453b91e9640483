/** What the editor can express. A task's cron may say more; it is then shown and kept as it is. */
export type TaskSchedule =
  | { type: "daily"; time: string }
  /** 0 is Sunday. */
  | { type: "weekly"; weekDays: number[]; time: string }
  | { type: "monthly"; monthDays: number[]; time: string }
  | { type: "interval"; every: number; unit: "hour" }
  | { type: "manual" };

export type ScheduleType = TaskSchedule["type"];

const HOURS_OF_A_DAY = 24;

/** Null for a task that runs only when asked. */
export function scheduleToCron(schedule: TaskSchedule): string | null {
  if (schedule.type === "manual") return null;
  if (schedule.type === "interval") return `0 */${schedule.every} * * *`;
  const [hour = 0, minute = 0] = schedule.time.split(":").map(Number);
  const days = (chosen: number[], count: number) => (chosen.length === count ? "*" : ascending(chosen).join());
  const monthDays = schedule.type === "monthly" ? days(schedule.monthDays, 31) : "*";
  const weekDays = schedule.type === "weekly" ? days(schedule.weekDays, 7) : "*";
  return `${minute} ${hour} ${monthDays} * ${weekDays}`;
}

/** Null for a text that says anything a schedule can't hold. */
export function cronToSchedule(cron: string | null): TaskSchedule | null {
  if (cron === null) return { type: "manual" };
  const [minute = "", hour = "", monthDay, month, weekDay, ...rest] = cron.trim().split(/\s+/);
  if (monthDay === undefined || weekDay === undefined || month !== "*" || rest.length > 0) return null;
  const isEveryDay = monthDay === "*" && weekDay === "*";

  const step = minute === "0" && isEveryDay ? /^\*(?:\/(\d+))?$/.exec(hour) : null;
  if (step) {
    const every = Number(step[1] ?? 1);
    return every >= 1 && every <= HOURS_OF_A_DAY ? { type: "interval", every, unit: "hour" } : null;
  }

  const [minutes, hours] = [numbersIn(minute, 0, 59), numbersIn(hour, 0, 23)];
  if (minutes?.length !== 1 || hours?.length !== 1) return null;
  const time = `${hour.padStart(2, "0")}:${minute.padStart(2, "0")}`;
  if (isEveryDay) return { type: "daily", time };
  if (monthDay === "*") {
    const weekDays = numbersIn(weekDay, 0, 7);
    return weekDays && { type: "weekly", weekDays: [...new Set(weekDays.map((day) => day % 7))], time };
  }
  const monthDays = weekDay === "*" ? numbersIn(monthDay, 1, 31) : null;
  return monthDays && { type: "monthly", monthDays: [...new Set(monthDays)], time };
}

export const ascending = (numbers: number[]): number[] => numbers.toSorted((a, b) => a - b);

/** Null unless it is a plain list of one- or two-digit numbers within the limits. */
function numbersIn(field: string, lowest: number, highest: number): number[] | null {
  const items = field.split(",");
  const numbers = items.map(Number);
  const fits = items.every((item) => /^\d{1,2}$/.test(item)) && numbers.every((it) => lowest <= it && it <= highest);
  return fits ? numbers : null;
}
