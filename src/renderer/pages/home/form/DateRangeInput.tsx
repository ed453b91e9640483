import { useState } from "react";
import { type DateRange, EMPTY_RANGE } from "../../../ui-kit/date/DateRange.ts";
import { DateRangePicker } from "../../../ui-kit/date/DateRangePicker.tsx";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";

interface DateRangeInputProps {
  id?: string;
  /** "2026-01-01 至 2026-01-31". Only read at the start: half a range has no text. */
  initialText: string;
  onChange(text: string): void;
}

export function DateRangeInput({ id, initialText, onChange }: DateRangeInputProps) {
  const [range, setRange] = useState(() => parseDateRangeText(initialText));
  return (
    <DateRangePicker
      id={id}
      allowClear
      startPlaceholder="请选择开始日期"
      endPlaceholder="请选择结束日期"
      value={range}
      onChange={(next) => {
        setRange(next);
        onChange(next.start && next.end ? `${formatDate(next.start)} 至 ${formatDate(next.end)}` : "");
      }}
    />
  );
}

function parseDateRangeText(text: string): DateRange {
  const [, start, end] = /^(\d{4}-\d\d-\d\d) 至 (\d{4}-\d\d-\d\d)$/.exec(text) ?? [];
  // With a time of day, a date is read as a local one.
  return start && end ? { start: new Date(`${start}T00:00`), end: new Date(`${end}T00:00`) } : EMPTY_RANGE;
}
