/*
 * Shows a button that reads as a range of dates and opens a two-month calendar. Each click in
 * `RangeCalendar` arrives at `commit`, which stores the range and closes the popup only once both
 * ends are set, so the popup stays open between the two clicks. Clearing takes the same path with
 * `EMPTY_RANGE`. `onBlur` hangs on the cause that `Picker` reports, not on closing as such.
 */
import { CalendarBlankIcon } from "@phosphor-icons/react/CalendarBlank";
import { type AriaAttributes, type Ref, useState } from "react";
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { Picker, PickerPopup, PickerTrigger } from "../picker/Picker.tsx";
import { useControllableState } from "../useControllableState.ts";
import type { DateFieldProps } from "./DateFieldProps.ts";
import { type DateRange, EMPTY_RANGE } from "./DateRange.ts";
import { formatDate } from "./formatDate.ts";
import { RangeCalendar } from "./RangeCalendar.tsx";

export interface DateRangePickerProps
  extends DateFieldProps,
    Pick<AriaAttributes, "aria-label" | "aria-labelledby" | "aria-describedby"> {
  ref?: Ref<HTMLDivElement>;
  value?: DateRange;
  defaultValue?: DateRange;
  onChange?: (range: DateRange) => void;
  startPlaceholder?: string;
  endPlaceholder?: string;
  /** The user has left the popup without completing a range: Escape, or a press elsewhere. */
  onBlur?: () => void;
}

export function DateRangePicker({
  ref,
  id,
  value,
  defaultValue = EMPTY_RANGE,
  onChange,
  format,
  minDate,
  maxDate,
  disabledDates,
  disabled = false,
  error,
  allowClear = false,
  placement,
  className,
  popupClassName,
  onBlur,
  ...rest
}: DateRangePickerProps) {
  const texts = useKitTexts();
  // The placeholders are split off here because their defaults need `texts`; what is left in
  // `rest` are the aria attributes for the trigger.
  const { startPlaceholder = texts.startDate, endPlaceholder = texts.endDate, ...ariaProps } = rest;
  const name = `${startPlaceholder} - ${endPlaceholder}`;
  const [range, setRange] = useControllableState(value, defaultValue, onChange);
  const [open, setOpen] = useState(false);
  // A half-chosen range isn't empty: it can be cleared, and it reads like "2025-04-08 - End date".
  // Only when both ends are null does the button show the start placeholder alone.
  const isEmpty = !range.start && !range.end;
  const clearable = allowClear && !isEmpty && !disabled;
  // `formatDate` gives an empty text for null, so `||` puts the placeholder in its place.
  const ends = [formatDate(range.start, format) || startPlaceholder, formatDate(range.end, format) || endPlaceholder];

  function commit(next: DateRange) {
    setRange(next);
    // An empty or half range leaves `open` as it is, so clearing neither opens nor closes the
    // popup.
    if (next.start && next.end) setOpen(false);
  }

  return (
    <Picker
      ref={ref}
      open={open}
      onOpenChange={(next, cause) => {
        setOpen(next);
        if (cause === "dismiss") onBlur?.();
      }}
      disabled={disabled}
      error={error}
      className={className}
      popup={
        <PickerPopup aria-label={name} side={placement} className={popupClassName}>
          <RangeCalendar value={range} onChange={commit} {...{ minDate, maxDate, disabledDates }} />
        </PickerPopup>
      }
    >
      <PickerTrigger
        id={id}
        spareName={name}
        {...ariaProps}
        render={<button type="button" />}
        nativeButton
        className={cn("cursor-[inherit]", clearable && "pr-9")}
      >
        <CalendarBlankIcon size={16} className="shrink-0 text-gray-500" />
        <span className={cn("truncate", isEmpty && "text-gray-500")}>
          {isEmpty ? startPlaceholder : ends.join(" - ")}
        </span>
      </PickerTrigger>
      {clearable && <ClearButton label={texts.clearDateRange} onClear={() => commit(EMPTY_RANGE)} />}
    </Picker>
  );
}
