import { monthOf, startOfDay } from "../../../ui-kit/date/calendarDays.ts";

const DAY_MS = 86_400_000;

/** The months that the grid lists. */
export interface Months {
  first: Date;
  /** The first day after them. */
  end: Date;
}

const sundayOf = (day: Date): Date => startOfDay(day, -day.getDay());

export const endOfDay = (day: Date): Date => new Date(startOfDay(day, 1).getTime() - 1);

export const endOfWeek = (sunday: Date): Date => new Date(startOfDay(sunday, 7).getTime() - 1);

/** Counted by the calendar: a week in which the clocks change isn't 168 hours long. */
export function weeksBetween(sunday: Date, later: Date): number {
  return Math.round((sundayOf(later).getTime() - sunday.getTime()) / (7 * DAY_MS));
}

/** The Sundays of all weeks that hold a day of the months. */
export function sundaysOf({ first, end }: Months): Date[] {
  const start = sundayOf(first);
  const count = weeksBetween(start, startOfDay(end, -1)) + 1;
  return Array.from({ length: count }, (_, index) => startOfDay(start, 7 * index));
}

/**
 * Which week to put at the top, and which to keep in view, both counted from the first. A month begins at the top, but
 * today and tomorrow are in view however late in the month it is.
 */
export function weeksInViewFor(day: Date, firstMonth: Date): [top: number, inView: number] {
  const weekOf = (date: Date) => weeksBetween(sundayOf(firstMonth), date);
  return [weekOf(monthOf(day)), weekOf(startOfDay(day, 1))];
}
