export const DATE_FORMATS = { YYYY_MM_DD: "YYYY-MM-DD" } as const;

/** Fills in the first "YYYY", "MM" and "DD" of the format. No date gives the empty text. */
export function formatDate(date: Date | null | undefined, format: string = DATE_FORMATS.YYYY_MM_DD): string {
  if (!date) return "";
  const digits = (value: number, count: number) => String(value).padStart(count, "0");
  return format
    .replace("YYYY", digits(date.getFullYear(), 4))
    .replace("MM", digits(date.getMonth() + 1, 2))
    .replace("DD", digits(date.getDate(), 2));
}
