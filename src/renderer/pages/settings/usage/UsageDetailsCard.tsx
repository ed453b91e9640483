/*
 * Lets the user pick a range of days and lists the usage records in it. `picked` follows the
 * picker at once, while `range`, which the records are read for, moves only when both ends are
 * set. A new `range` changes the key of UsageRecords, so it starts again from page one.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import type { DateRange } from "../../../ui-kit/date/DateRange.ts";
import { DateRangePicker } from "../../../ui-kit/date/DateRangePicker.tsx";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { UsageCard } from "./UsageCard.tsx";
import { UsageRecords } from "./UsageRecords.tsx";

const FIRST_RANGE_DAYS = 7;
const OLDEST_DAY = 90;

export function UsageDetailsCard() {
  const { t } = useTranslation("settings");
  // Both ends count, so six days back through today makes seven.
  const [picked, setPicked] = useState<DateRange>(() => ({ start: daysAgo(FIRST_RANGE_DAYS - 1), end: daysAgo(0) }));
  const [range, setRange] = useState(() => rangeOf(picked));

  /** Only a complete range is asked for. */
  function pick(next: DateRange): void {
    setPicked(next);
    if (next.start && next.end) setRange(rangeOf(next));
  }

  const picker = (
    <DateRangePicker
      className="w-55"
      aria-label={t("usageDetails")}
      minDate={daysAgo(OLDEST_DAY)}
      maxDate={daysAgo(0)}
      value={picked}
      onChange={pick}
    />
  );
  return (
    <UsageCard title={t("usageDetails")} control={picker}>
      <UsageRecords key={`${range.startDate} ${range.endDate}`} range={range} />
    </UsageCard>
  );
}

function rangeOf({ start, end }: DateRange) {
  return { startDate: formatDate(start), endDate: formatDate(end) };
}

/** At the start of that day. */
function daysAgo(days: number): Date {
  const now = new Date();
  // A day below 1 rolls into the month before: six days before 3 March is day -3, which becomes 25
  // February in a common year. Counting calendar days, not milliseconds, keeps this right when the
  // clocks change.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
}
