import { cronToSchedule, scheduleToCron } from "@korvane/protocol";
import { attempt, range } from "es-toolkit";
import { DAY_MS, type TimeZone } from "./TimeZone.ts";

export class CronSyntaxError extends Error {}

interface Field {
  name: string;
  lowest: number;
  highest: number;
  /** For the values from `lowest` on. */
  words?: string[];
}

const MINUTE: Field = { name: "minute", lowest: 0, highest: 59 };
const HOUR: Field = { name: "hour", lowest: 0, highest: 23 };
const DAY: Field = { name: "day of the month", lowest: 1, highest: 31 };
const MONTH: Field = {
  name: "month",
  lowest: 1,
  highest: 12,
  words: "jan feb mar apr may jun jul aug sep oct nov dec".split(" "),
};
/** Sunday is both 0 and 7. */
const WEEKDAY: Field = { name: "weekday", lowest: 0, highest: 7, words: "sun mon tue wed thu fri sat sun".split(" ") };

/** Two 29ths of February can be eight years apart. */
const MOST_DAYS_AHEAD = 8 * 366;
/** No clock is moved further than this at once. */
const LARGEST_SHIFT_MS = 3 * 3_600_000;

/** The times that a five-field cron text names: minute, hour, day of the month, month, weekday. */
export class CronSchedule {
  /** In milliseconds since midnight, ascending. */
  readonly #timesOfDay: number[];
  readonly #runsEveryHour: boolean;
  /** Its hours are like "*" or "9-17", which stands for more of them than it names. */
  readonly #recurs: boolean;
  readonly #days: number[];
  readonly #months: number[];
  readonly #weekdays: number[];
  readonly #takesEitherDay: boolean;

  /** Throws a `CronSyntaxError`. Earlier versions took steps that a new schedule may not have. */
  constructor(text: string, { isNew = false } = {}) {
    const fields = text.trim().toLowerCase().split(/\s+/);
    if (fields.length !== 5) throw new CronSyntaxError("it needs five fields: minute, hour, day, month and weekday");
    const [minute = "", hour = "", day = "", month = "", weekday = ""] = fields;
    const valuesOf = (field: string, of: Field) => valuesIn(field, of, isNew);
    const [minutes, hours] = [valuesOf(minute, MINUTE), valuesOf(hour, HOUR)];
    this.#timesOfDay = hours.flatMap((each) => minutes.map((past) => (each * 60 + past) * 60_000));
    this.#runsEveryHour = hours.length === 24;
    this.#recurs = hours.length > hour.split(",").length;
    this.#days = valuesOf(day, DAY);
    this.#months = valuesOf(month, MONTH);
    this.#weekdays = valuesOf(weekday, WEEKDAY).map((each) => each % 7);
    // As in every cron: "0 8 1 * 1" is the first of the month and also each Monday.
    this.#takesEitherDay = !day.startsWith("*") && !weekday.startsWith("*");
  }

  /**
   * Null for a day that never comes, like the 30th of February. In the hour that the clocks repeat, only a schedule
   * of every hour comes twice.
   */
  nextAfter(moment: number, zone: TimeZone): number | null {
    // When the clocks are moved, readings and moments aren't in the same order: look a little to both sides.
    let next = Number.POSITIVE_INFINITY;
    let lastToTry = Number.POSITIVE_INFINITY;
    for (const wallTime of this.#wallTimesFrom(zone.wallTimeAt(moment) - LARGEST_SHIFT_MS)) {
      if (wallTime > lastToTry) break;
      const moments = zone.momentsOf(wallTime).slice(0, this.#runsEveryHour ? 2 : 1);
      next = Math.min(next, ...moments.filter((each) => each > moment));
      if (Number.isFinite(next)) lastToTry = Math.min(lastToTry, wallTime + LARGEST_SHIFT_MS);
    }
    return Number.isFinite(next) ? next : null;
  }

  /** The given number of its times, of which `first` is one, or fewer when it has no more. */
  timesFrom(first: number, zone: TimeZone, count: number): number[] {
    const times: number[] = [];
    for (let time: number | null = first; time !== null && times.length < count; time = this.nextAfter(time, zone)) {
      times.push(time);
    }
    return times;
  }

  /**
   * After a journey the next time is when the clocks show it here: in the past, if they have jumped over it. What they show
   * once more on the way west has been done. Only a schedule that recurs goes on from now, unless its time has passed.
   */
  nextElsewhere(next: number, before: TimeZone, here: TimeZone, now: number): number {
    if (this.#recurs) return next > now ? (this.nextAfter(now, here) ?? next) : next;
    return here.momentsOf(before.wallTimeAt(next))[0] ?? next;
  }

  *#wallTimesFrom(start: number): Generator<number> {
    const firstDay = Math.floor(start / DAY_MS);
    for (let day = firstDay; day <= firstDay + MOST_DAYS_AHEAD; day++) {
      if (!this.#runsOn(new Date(day * DAY_MS))) continue;
      yield* this.#timesOfDay.map((time) => day * DAY_MS + time).filter((wallTime) => wallTime >= start);
    }
  }

  #runsOn(date: Date): boolean {
    if (!this.#months.includes(date.getUTCMonth() + 1)) return false;
    const isDay = this.#days.includes(date.getUTCDate());
    const isWeekday = this.#weekdays.includes(date.getUTCDay());
    return this.#takesEitherDay ? isDay || isWeekday : isDay && isWeekday;
  }
}

/** The same with its days in plain lists: "0 9 * * mon-fri" becomes "0 9 * * 1,2,3,4,5". */
export function withListedDays(cron: string): string {
  const [minute, hour, day = "", month, weekday = ""] = cron.trim().toLowerCase().split(/\s+/);
  const listed = (field: string, of: Field) => (field === "*" ? field : valuesIn(field, of, false).join());
  return [minute, hour, listed(day, DAY), month, listed(weekday, WEEKDAY)].join(" ");
}

/** The same times as the task's page would write them, if it has a form for them. It can't name others. */
export function asPageWrites(cron: string): string {
  if (cronToSchedule(cron)) return cron;
  // A backup may bring a text that can't be read. Its task can still be paused.
  const [, listed] = attempt(() => withListedDays(cron));
  const schedule = listed ? cronToSchedule(listed) : null;
  return (schedule && scheduleToCron(schedule)) ?? cron;
}

/** A field is a list of "*", "5" or "1-5", each perhaps with a step like "/2". */
function valuesIn(text: string, field: Field, isNew: boolean): number[] {
  const values = text.split(",").flatMap((item) => {
    const [match, first, last, step] = /^(?:\*|(\w+)(?:-(\w+))?)(?:\/(\d+))?$/.exec(item) ?? [];
    const from = first ? numberOf(first, field, field.lowest) : field.lowest;
    const to = last ? numberOf(last, field, from) : first && !step ? from : field.highest;
    const stride = Number(step ?? 1);
    const fits = match && field.lowest <= from && from <= to && to <= field.highest && stride >= 1;
    if (!fits) throw new CronSyntaxError(`"${item}" is no ${field.name} (${field.lowest}-${field.highest})`);
    // "*/90" would run each hour, since every field begins anew.
    if (isNew && stride > field.highest - field.lowest + 1) {
      throw new CronSyntaxError(`"${item}" is a longer step than its field, the ${field.name}, has values`);
    }
    return range(from, to + 1).filter((value) => (value - from) % stride === 0);
  });
  return [...new Set(values)].sort((a, b) => a - b);
}

/** A word stands for its first value from `least` on, so that "fri-sun" ends on 7. */
function numberOf(text: string, { words = [], lowest }: Field, least: number): number {
  return /^\d+$/.test(text) ? Number(text) : words.indexOf(text, least - lowest) + lowest;
}
