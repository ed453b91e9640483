import { formatDate } from "../../../ui-kit/date/formatDate.ts";

/** "2027/01/05 09:30:00" in local time; nothing where there is no time. */
export function formatPluginDateTime(time: number | null, { withSeconds = false } = {}): string {
  if (!time || time < 0) return "";
  const date = new Date(time);
  return `${formatDate(date, "YYYY/MM/DD")} ${date.toTimeString().slice(0, withSeconds ? 8 : 5)}`;
}
