/*
 * Holds one range and one `view` month for two panels, the right one being the month after `view`.
 * A click in either grid passes through `rangeWithDay`, and the hovered day is shared, so that a
 * previewed band can run from one month into the next.
 */
import { useState } from "react";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { useControllableState } from "../useControllableState.ts";
import { type DayLimits, isSameDay, monthGrid, monthName, monthOf } from "./calendarDays.ts";
import { type DateRange, EMPTY_RANGE, orderedRange, rangeWithDay } from "./DateRange.ts";
import { DayGrid } from "./DayGrid.tsx";
import { MonthStepButton } from "./MonthStepButton.tsx";
import { useViewMonth } from "./useViewMonth.ts";

export interface RangeCalendarProps extends DayLimits {
  value?: DateRange;
  defaultValue?: DateRange;
  /** Called for every click: first with the start alone, then with both ends. */
  onChange?: (range: DateRange) => void;
  className?: string;
}

/** Two months side by side, in which two clicks choose a range of days. */
export function RangeCalendar({
  value,
  defaultValue = EMPTY_RANGE,
  onChange,
  className,
  ...limits
}: RangeCalendarProps) {
  const texts = useKitTexts();
  const [range, setRange] = useControllableState(value, defaultValue, onChange);
  // Follows only the start, and `isShownFrom` keeps the months still if a newly clicked start is
  // already visible. Otherwise a click on 8 April in the right panel would move April to the left
  // before the second click.
  const [view, setView] = useViewMonth((value ?? defaultValue).start, isShownFrom);
  const [hovered, setHovered] = useState<Date>();
  // The hovered day stands in for the end only while that is missing. With a start on the 10th,
  // hovering the 3rd marks 3 to 10, as `orderedRange` swaps them.
  const shownEnd = range.end ?? hovered;
  const marked = range.start && shownEnd ? orderedRange(range.start, shownEnd) : undefined;

  // Both buttons step from `view`, not from `month`: with March and April shown, the right one
  // leads to April and May.
  const panel = (month: Date, step: -1 | 1) => (
    <div className="p-3">
      <div className="relative mb-1 flex h-7 items-center justify-center font-medium text-sm">
        <MonthStepButton
          step={step}
          className={cn("absolute", step < 0 ? "left-0" : "right-0")}
          onClick={() => setView(monthOf(view, step))}
        />
        <span aria-live="polite">
          {fillPlaceholders(texts.monthOfYear, { month: monthName(month, texts.months), year: month.getFullYear() })}
        </span>
      </div>
      <DayGrid
        month={month}
        limits={limits}
        marked={marked}
        onPick={(day) => setRange(rangeWithDay(range, day))}
        onHover={setHovered}
      />
    </div>
  );

  return (
    <div className={cn("flex w-max divide-x divide-border", className)}>
      {panel(view, -1)}
      {panel(monthOf(view, 1), 1)}
    </div>
  );
}

/** Also as a day of a neighbouring month. */
function isShownFrom(view: Date, day: Date): boolean {
  // With `view` at March 2025 the right grid runs from 30 March to 3 May, so 3 May counts as shown
  // and 4 May doesn't.
  return [view, monthOf(view, 1)].some((month) => monthGrid(month).some(({ date }) => isSameDay(date, day)));
}
