// Days are local calendar days. A month is the date of its first day.

export interface DayLimits {
  minDate?: Date;
  maxDate?: Date;
  disabledDates?: readonly Date[] | ((date: Date) => boolean);
}

export interface DayCell {
  date: Date;
  isCurrentMonth: boolean;
}

/** `names` holds the twelve months in their order. */
export function monthName(month: Date, names: Record<string, string>): string {
  return Object.values(names)[month.getMonth()] ?? "";
}

/** Midnight of that day, or of the one `offset` days from it. */
export function startOfDay(date: Date, offset = 0): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + offset);
}

/** The month of `date`, or the one `offset` months from it. */
export function monthOf(date: Date, offset = 0): Date {
  return new Date(date.getFullYear(), date.getMonth() + offset, 1);
}

export function isSameDay(a: Date, b: Date | null | undefined): boolean {
  return b != null && startOfDay(a).getTime() === startOfDay(b).getTime();
}

export function isDayBefore(a: Date, b: Date): boolean {
  return startOfDay(a) < startOfDay(b);
}

export function isDayDisabled(day: Date, { minDate, maxDate, disabledDates = [] }: DayLimits): boolean {
  if ((minDate && isDayBefore(day, minDate)) || (maxDate && isDayBefore(maxDate, day))) return true;
  return typeof disabledDates === "function" ? disabledDates(day) : disabledDates.some((date) => isSameDay(day, date));
}

export function isMonthUnavailable(month: Date, { minDate, maxDate }: DayLimits): boolean {
  return (minDate !== undefined && month < monthOf(minDate)) || (maxDate !== undefined && month > monthOf(maxDate));
}

/** Five or six weeks from a Sunday on, filled up with days of the neighbouring months. */
export function monthGrid(month: Date): DayCell[] {
  const dayOfMonth = (day: number) => new Date(month.getFullYear(), month.getMonth(), day);
  const leadingCount = dayOfMonth(1).getDay();
  const dayCount = new Date(month.getFullYear(), month.getMonth() + 1, 0).getDate();
  return Array.from({ length: leadingCount + dayCount > 35 ? 42 : 35 }, (_, index) => {
    const day = index - leadingCount + 1;
    return { date: dayOfMonth(day), isCurrentMonth: day >= 1 && day <= dayCount };
  });
}
