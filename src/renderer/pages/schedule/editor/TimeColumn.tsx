import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";

const ROW_PX = 32;

export const twoDigits = (value: number) => String(value).padStart(2, "0");

interface TimeColumnProps {
  label: string;
  values: number[];
  current: number;
  firstInView: number;
  onPick(value: number): void;
}

/** The hours, or the minutes. The arrow keys go from one to the next. */
export function TimeColumn({ label, values, current, firstInView, onPick }: TimeColumnProps) {
  const column = useRef<HTMLDivElement>(null);
  const [openedAt] = useState(firstInView);
  useLayoutEffect(() => void column.current?.scrollTo({ top: openedAt * ROW_PX }), [openedAt]);
  const tabStop = values.includes(current) ? current : values[0];

  function move(event: KeyboardEvent) {
    const step = { ArrowDown: "nextElementSibling", ArrowUp: "previousElementSibling" }[event.key];
    if (!step) return;
    event.preventDefault();
    const neighbour = Reflect.get(event.target, step);
    if (neighbour instanceof HTMLElement) neighbour.focus();
  }

  return (
    <div
      ref={column}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      onKeyDown={move}
      className="h-48 flex-1 overflow-y-auto [scrollbar-width:thin]"
    >
      {values.map((value) => (
        <button
          key={value}
          type="button"
          role="option"
          aria-selected={value === current}
          tabIndex={value === tabStop ? 0 : -1}
          onClick={() => onPick(value)}
          className="focus-ring -outline-offset-2! h-8 w-full rounded-md text-sm hover:bg-gray-50 aria-selected:bg-accent aria-selected:font-medium"
        >
          {twoDigits(value)}
        </button>
      ))}
    </div>
  );
}
