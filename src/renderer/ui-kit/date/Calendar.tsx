/*
 * Shows the days of one month, with buttons to step by a month and two lists to jump to another
 * month or year. The month on view is separate from the chosen day: buttons and lists change the
 * view, and only a day picked in the grid reaches onChange. Both lists share one openList state,
 * so at most one is open, and a move to another month closes it.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { range } from "es-toolkit";
import { useRef, useState } from "react";
import { cn } from "../cn.ts";
import { Button } from "../controls/Button.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { POPUP_CARD } from "../overlays/popupCard.ts";
import { neighbourOf } from "../picker/neighbourOf.ts";
import { type DayLimits, isMonthUnavailable, monthName, monthOf } from "./calendarDays.ts";
import { DayGrid } from "./DayGrid.tsx";
import { MonthStepButton } from "./MonthStepButton.tsx";
import { useViewMonth } from "./useViewMonth.ts";

export interface CalendarProps extends DayLimits {
  value: Date | null;
  onChange: (day: Date) => void;
  className?: string;
}

/**
 * An entry of either list. A year is given as a month too, so both lists can pick through the same
 * function.
 */
interface MonthChoice {
  month: Date;
  label: string;
  disabled?: boolean;
}

/**
 * Counted to each side of the year on view: from 2000 the list runs from 1950 to 2050, 101
 * entries, and it moves along with the view.
 */
const YEARS_AROUND = 50;

/** One month of days, with lists to jump to another month or year. */
export function Calendar({ value, onChange, className, ...limits }: CalendarProps) {
  const texts = useKitTexts();
  const [view, setView] = useViewMonth(value ?? new Date());
  const [openList, setOpenList] = useState<"months" | "years">();

  function show(month: Date) {
    setView(month);
    setOpenList(undefined);
  }
  const stepButton = (step: -1 | 1) => (
    <MonthStepButton
      step={step}
      disabled={isMonthUnavailable(monthOf(view, step), limits)}
      onClick={() => show(monthOf(view, step))}
    />
  );
  const jumpList = (name: "months" | "years", choices: MonthChoice[]) => (
    <JumpList
      choices={choices}
      view={view}
      open={openList === name}
      onToggle={() => setOpenList(openList === name ? undefined : name)}
      onPick={show}
    />
  );

  // Offsets from the month on view: March has index 2, so they run from -2 to 9, January to
  // December of the same year.
  const months = range(12)
    .map((index) => monthOf(view, index - view.getMonth()))
    .map((month) => ({
      month,
      label: monthName(month, texts.shortMonths),
      disabled: isMonthUnavailable(month, limits),
    }));
  // Steps of 12 months keep the month, so a jump from March leads to March of the other year. The
  // end of range is exclusive, hence the 1.
  const years = range(-YEARS_AROUND, YEARS_AROUND + 1)
    .map((offset) => monthOf(view, offset * 12))
    .map((month) => ({ month, label: String(month.getFullYear()) }));

  return (
    <div className={cn("w-62 p-3", className)}>
      <div className="mb-1 flex items-center justify-between">
        {stepButton(-1)}
        <div className="flex">
          {jumpList("months", months)}
          {jumpList("years", years)}
        </div>
        {stepButton(1)}
      </div>
      <DayGrid
        month={view}
        limits={limits}
        marked={value ? { start: value, end: value } : undefined}
        onPick={onChange}
      />
    </div>
  );
}

interface JumpListProps {
  choices: MonthChoice[];
  view: Date;
  open: boolean;
  onToggle: () => void;
  onPick: (month: Date) => void;
}

function JumpList({ choices, view, open, onToggle, onPick }: JumpListProps) {
  const toggle = useRef<HTMLButtonElement>(null);
  // Dates are compared by their time, since two Date objects are never identical. The view and
  // monthOf(view, 0) must agree to the millisecond, or the toggle has no label and no entry is
  // selected.
  const current = choices.find(({ month }) => month.getTime() === view.getTime());
  return (
    <div className="relative">
      <Button
        ref={toggle}
        variant="ghost"
        size="sm"
        aria-haspopup="listbox"
        aria-expanded={open}
        className="gap-1 px-1.5"
        onClick={onToggle}
      >
        {current?.label}
        <CaretDownIcon size={12} weight="bold" className={cn("text-gray-500", open && "rotate-180")} />
      </Button>
      {open && (
        <div
          ref={centreOnChosen}
          role="listbox"
          tabIndex={-1}
          className={cn(
            POPUP_CARD,
            "absolute top-full left-1/2 z-10 mt-1 max-h-60 w-22 -translate-x-1/2 overflow-y-auto overscroll-contain p-1",
          )}
          onKeyDown={(event) => {
            // Disabled months are left out, so the keys pass over them. A key for which
            // neighbourOf finds no button keeps its usual effect.
            const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>("button:enabled")];
            const next = neighbourOf(
              buttons,
              buttons.find((button) => button === event.target),
              event.key,
            );
            if (next) event.preventDefault();
            next?.focus();
          }}
        >
          {choices.map((choice) => (
            <Button
              key={choice.label}
              role="option"
              aria-selected={choice === current}
              tabIndex={choice === current ? 0 : -1}
              variant="ghost"
              size="sm"
              fullWidth
              disabled={choice.disabled}
              className="flex font-normal aria-selected:bg-primary-tint aria-selected:font-medium aria-selected:text-primary"
              onClick={() => {
                // Picking closes the list and removes the focused button with it, so the focus
                // goes to the toggle first.
                toggle.current?.focus();
                onPick(choice.month);
              }}
            >
              {choice.label}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * As a ref this runs when the list opens, and with null when it goes. It is the same function at
 * each render, so React doesn't call it again and undo the user's scrolling.
 */
function centreOnChosen(list: HTMLElement | null) {
  const chosen = list?.querySelector<HTMLElement>("[aria-selected=true]");
  // For a button 32 high at 300 in a list 240 high, this gives 300 - (240 - 32) / 2 = 196. Near
  // either end the browser limits the value.
  if (list && chosen) list.scrollTop = chosen.offsetTop - (list.clientHeight - chosen.offsetHeight) / 2;
}
