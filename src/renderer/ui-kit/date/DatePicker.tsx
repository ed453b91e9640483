/*
 * Shows a read-only text input with a calendar popup, so a date is chosen by picking and not by
 * typing. The value lives in `useControllableState`, from where it goes formatted into the input
 * and as a `Date` into `Calendar`. A picked day comes back through `pick`, which keeps the old
 * time of day and closes the popup, while the clear button sets null without touching `open`.
 */
import { CalendarBlankIcon } from "@phosphor-icons/react/CalendarBlank";
import { type HTMLAttributes, type Ref, useState } from "react";
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { Picker, PickerPopup, PickerTrigger } from "../picker/Picker.tsx";
import { useControllableState } from "../useControllableState.ts";
import { Calendar } from "./Calendar.tsx";
import type { DateFieldProps } from "./DateFieldProps.ts";
import { formatDate } from "./formatDate.ts";

/** Further attributes and the ref go to the text input. */
export interface DatePickerProps
  extends DateFieldProps,
    Omit<HTMLAttributes<HTMLElement>, "defaultValue" | "onChange" | "children"> {
  ref?: Ref<HTMLInputElement>;
  value?: Date | null;
  defaultValue?: Date | null;
  onChange?: (date: Date | null) => void;
  placeholder?: string;
  name?: string;
}

export function DatePicker({
  ref,
  value,
  defaultValue = null,
  onChange,
  format,
  minDate,
  maxDate,
  disabledDates,
  placeholder,
  name,
  disabled = false,
  error,
  allowClear = false,
  placement,
  className,
  popupClassName,
  ...inputProps
}: DatePickerProps) {
  const texts = useKitTexts();
  const [date, setDate] = useControllableState(value, defaultValue, onChange);
  // A request to close is ignored when its cause is "key", because the handler below then sets
  // true again: after Enter has opened the popup, a second Enter leaves it open.
  const [open, setOpen] = useState(false);

  function pick(day: Date) {
    // Without a date there is no time to keep, so the first pick, or one after clearing, takes the
    // day just as the calendar gave it.
    setDate(date ? withTimeOf(date, day) : day);
    setOpen(false);
  }

  return (
    <Picker
      open={open}
      onOpenChange={(next, cause) => setOpen(next || cause === "key")}
      disabled={disabled}
      error={error}
      className={cn("w-62", className)}
      popup={
        <PickerPopup aria-label={placeholder ?? texts.selectDate} side={placement} className={popupClassName}>
          <Calendar value={date} onChange={pick} {...{ minDate, maxDate, disabledDates }} />
        </PickerPopup>
      }
    >
      <CalendarBlankIcon
        size={16}
        className="pointer-events-none absolute top-1/2 left-3 -translate-y-1/2 text-gray-500"
      />
      <PickerTrigger
        render={
          <input
            ref={ref}
            type="text"
            readOnly
            name={name}
            disabled={disabled}
            placeholder={placeholder ?? texts.selectDate}
            value={formatDate(date, format)}
          />
        }
        className="cursor-default px-9 disabled:cursor-not-allowed"
        {...inputProps}
      />
      {allowClear && date && !disabled && <ClearButton label={texts.clearDate} onClear={() => setDate(null)} />}
    </Picker>
  );
}

/**
 * Copies `day` first, since `setHours` changes the date it is called on. A time of 1 March 14:30
 * and a day of 5 March give 5 March 14:30.
 */
function withTimeOf(time: Date, day: Date): Date {
  const result = new Date(day);
  result.setHours(time.getHours(), time.getMinutes(), time.getSeconds(), time.getMilliseconds());
  return result;
}
