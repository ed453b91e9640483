/*
 * Draws one month as seven columns of day buttons under the weekday names. It keeps no state: the
 * marked range comes in through `marked`, and picks and hovers go out through the callbacks. The
 * cells come from `monthGrid`, so days of the neighbouring months are shown too and can be picked
 * like the others unless the limits disable them.
 */
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { type DayLimits, isDayBefore, isDayDisabled, isSameDay, monthGrid } from "./calendarDays.ts";

/**
 * `marked` has to be in order, with `start` no later than `end`, or no band is drawn between the
 * two selected days.
 */
export interface DayGridProps {
  month: Date;
  limits: DayLimits;
  /** Both ends are selected, and a band joins them. A single day is a range that ends where it starts. */
  marked?: { start: Date; end: Date };
  onPick: (day: Date) => void;
  onHover?: (day: Date | undefined) => void;
}

export function DayGrid({ month, limits, marked, onPick, onHover }: DayGridProps) {
  // The weekday names are laid out in the order of `texts.weekdays`, which has to begin with
  // Sunday, as `monthGrid` does. They also serve as keys, so no two may be alike.
  const texts = useKitTexts();
  const today = new Date();
  return (
    <fieldset
      aria-label={texts.calendar}
      className="isolate grid w-56 grid-cols-7 text-center text-xs"
      onMouseLeave={() => onHover?.(undefined)}
    >
      {Object.values(texts.weekdays).map((name) => (
        <span key={name} className="grid h-6 place-items-center text-gray-500">
          {name}
        </span>
      ))}
      {monthGrid(month).map(({ date, isCurrentMonth }) => {
        const disabled = isDayDisabled(date, limits);
        const selected = isSameDay(date, marked?.start) || isSameDay(date, marked?.end);
        const isToday = isSameDay(date, today);
        // A disabled day reports nothing, so the caller keeps the last enabled day until the
        // pointer leaves the whole grid.
        const hover = () => !disabled && onHover?.(date);
        // For 10 to 14 March, the 10th colours only its right half, the 11th to 13th both halves,
        // and the 14th only its left. A range of one day colours neither.
        return (
          <div
            key={date.getTime()}
            // The band is drawn in halves, so that it reaches half-way into both ends.
            className={cn(
              "relative before:absolute before:inset-y-0 before:left-0 before:w-1/2 after:absolute after:inset-y-0 after:right-0 after:w-1/2",
              marked && isDayBefore(marked.start, date) && !isDayBefore(marked.end, date) && "before:bg-range",
              marked && isDayBefore(date, marked.end) && !isDayBefore(date, marked.start) && "after:bg-range",
            )}
          >
            <button
              type="button"
              aria-pressed={selected}
              aria-current={isToday ? "date" : undefined}
              data-outside={!isCurrentMonth || undefined}
              disabled={disabled}
              className={cn(
                "focus-ring relative z-1 block size-8 rounded-md focus-visible:z-2 disabled:cursor-not-allowed disabled:opacity-50",
                !isCurrentMonth && "text-gray-500",
                isToday && "bg-primary-tint font-semibold text-primary",
                selected ? "bg-primary text-primary-foreground" : "enabled:hover:bg-foreground/10",
              )}
              onClick={() => onPick(date)}
              onMouseEnter={hover}
              onFocus={hover}
            >
              {date.getDate()}
            </button>
          </div>
        );
      })}
    </fieldset>
  );
}
