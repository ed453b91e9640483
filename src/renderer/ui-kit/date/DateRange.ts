import { isDayBefore } from "./calendarDays.ts";

export interface DateRange {
  start: Date | null;
  end: Date | null;
}

export const EMPTY_RANGE: DateRange = { start: null, end: null };

/** The range after a click on `day`: the day completes a begun range, in either direction, or begins a new one. */
export function rangeWithDay({ start, end }: DateRange, day: Date): DateRange {
  if (!start || end) return { start: day, end: null };
  return orderedRange(start, day);
}

export function orderedRange(a: Date, b: Date): { start: Date; end: Date } {
  return isDayBefore(b, a) ? { start: b, end: a } : { start: a, end: b };
}
