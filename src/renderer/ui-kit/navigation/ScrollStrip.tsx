/*
 * Lays its children in a row that scrolls sideways without a scrollbar, and puts an arrow over a
 * side where something is cut off. `useHiddenSides` gives the two flags, and its `measure` runs on
 * every scroll, so the arrows follow the position. A click on one moves the row by a fixed
 * distance or by one item, depending on the size.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type ReactNode, useRef } from "react";
import { cn } from "../cn.ts";
import { useHiddenSides } from "../useHiddenSides.ts";

interface ScrollStripProps {
  /** Whatever decides about the width of what is in it. */
  content: unknown;
  /** What the two arrows say. */
  more: Record<Side, string>;
  /** In a small strip, an arrow brings the next item. */
  size?: Size;
  children: ReactNode;
}

type Side = "left" | "right";
/**
 * Taken from the keys of `LOOKS`, so a new entry there is a new size too.
 */
type Size = keyof typeof LOOKS;

/**
 * In pixels, for the "md" strip only.
 */
const SCROLL_STEP = 240;

const LOOKS = {
  sm: {
    row: "gap-2 px-3 pt-3 pb-0.5",
    fade: "top-2 bottom-0 w-12 items-center from-40% px-1.5",
    button: "size-6 border border-input text-gray-600",
    caretSize: 12,
  },
  md: {
    row: "scroll-px-20 gap-1",
    fade: "inset-y-0 w-20 from-50%",
    button: "size-9 shadow-md",
    caretSize: 16,
  },
};

/** A row that scrolls sideways. An arrow stands where more of it is out of sight. */
export function ScrollStrip({ content, more, size = "md", children }: ScrollStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  const hidden = useHiddenSides(strip, content);
  function scroll(direction: 1 | -1): void {
    if (!strip.current) return;
    const step = size === "sm" ? itemStepOf(strip.current) : SCROLL_STEP;
    // The browser stops at either end, so a step that is too long needs no check.
    strip.current.scrollBy({ left: direction * step });
  }
  return (
    <div className="relative">
      <div
        ref={strip}
        onScroll={hidden.measure}
        className={cn("flex overflow-x-auto [scrollbar-width:none] motion-safe:scroll-smooth", LOOKS[size].row)}
      >
        {children}
      </div>
      {hidden.left && <ScrollControl side="left" size={size} label={more.left} onClick={() => scroll(-1)} />}
      {hidden.right && <ScrollControl side="right" size={size} label={more.right} onClick={() => scroll(1)} />}
    </div>
  );
}

/** From one item to the next. */
export function itemStepOf(strip: HTMLElement): number {
  // Without a gap the style reads "normal", which parses to NaN and so counts as 0.
  const gap = Number.parseFloat(getComputedStyle(strip).columnGap) || 0;
  // The first item stands for all of them: 80 px wide with a gap of 8 makes a step of 88. An empty
  // strip steps by its own width.
  return (strip.firstElementChild?.clientWidth ?? strip.clientWidth) + gap;
}

const SIDES = {
  left: { Caret: CaretLeftIcon, place: "left-0 bg-linear-to-r" },
  right: { Caret: CaretRightIcon, place: "right-0 justify-end bg-linear-to-l" },
};

/**
 * The fade lies over the items, so it lets the pointer through to them; only the button takes it
 * back.
 */
function ScrollControl({ side, size, label, onClick }: { side: Side; size: Size; label: string; onClick(): void }) {
  const { Caret, place } = SIDES[side];
  const { fade, button, caretSize } = LOOKS[size];
  return (
    <div className={cn("pointer-events-none absolute flex from-background", fade, place)}>
      <button
        type="button"
        aria-label={label}
        className={cn(
          "focus-ring pointer-events-auto grid place-items-center rounded-full bg-background hover:bg-gray-50",
          button,
        )}
        onClick={onClick}
      >
        <Caret aria-hidden size={caretSize} weight="bold" />
      </button>
    </div>
  );
}
