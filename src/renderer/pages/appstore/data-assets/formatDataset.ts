/**
 * Turns dataset sizes, counts and timestamps into display text, with a shared placeholder for
 * missing values.
 */
const UNITS = ["B", "KB", "MB", "GB", "TB"];
const NUMBERS = new Intl.NumberFormat("zh-CN");
const MISSING = "--";

export function formatDatasetBytes(bytes: number | null | undefined): string {
  if (typeof bytes !== "number") return MISSING;
  let [size, unit] = [bytes, 0];
  // 1536 is divided once and gives "1.50 KB". The unit bound stops at TB, so larger sizes just
  // grow the number, as in "2048.00 TB".
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024;
  return `${size.toFixed(2)} ${UNITS[unit]}`;
}

export function formatDatasetCount(count: number | null | undefined): string {
  return typeof count === "number" ? NUMBERS.format(count) : MISSING;
}

/** As the service has it: the data's own day counts, not the reader's. */
export function formatDatasetTime(text: string | null | undefined): string {
  // No match leaves `day` undefined; the text is then shown unchanged, or the placeholder if it is
  // empty.
  const [, day, time] = /^(\d{4}-\d\d-\d\d)[T\s](\d\d:\d\d:\d\d)/.exec(text ?? "") ?? [];
  return day ? `${day} ${time}` : text || MISSING;
}
