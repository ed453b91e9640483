import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type ComponentProps, type ReactNode, useRef } from "react";
import { cn } from "../cn.ts";
import { useHiddenSides } from "../useHiddenSides.ts";

interface ScrollStripProps extends Omit<ComponentProps<"div">, "content"> {
  /** Whatever decides about the width of what is in it. */
  content: unknown;
  /** What the two arrows say. */
  more: Record<Side, string>;
  children: ReactNode;
}

type Side = "left" | "right";

const SCROLL_STEP = 240;

/** A row that scrolls sideways. An arrow stands where more of it is out of sight. */
export function ScrollStrip({ content, more, className, children, ...props }: ScrollStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  const hidden = useHiddenSides(strip, content);
  const scrollBy = (left: number) => strip.current?.scrollBy({ left });
  return (
    <div className={cn("relative min-w-0", className)}>
      <div
        ref={strip}
        onScroll={hidden.measure}
        className="flex scroll-px-20 gap-1 overflow-x-auto [scrollbar-width:none] motion-safe:scroll-smooth"
        {...props}
      >
        {children}
      </div>
      {hidden.left && <ScrollControl side="left" label={more.left} onClick={() => scrollBy(-SCROLL_STEP)} />}
      {hidden.right && <ScrollControl side="right" label={more.right} onClick={() => scrollBy(SCROLL_STEP)} />}
    </div>
  );
}

const SIDES = {
  left: { Caret: CaretLeftIcon, place: "left-0 bg-linear-to-r" },
  right: { Caret: CaretRightIcon, place: "right-0 justify-end bg-linear-to-l" },
};

function ScrollControl({ side, label, onClick }: { side: Side; label: string; onClick(): void }) {
  const { Caret, place } = SIDES[side];
  return (
    <div className={cn("pointer-events-none absolute inset-y-0 flex w-20 from-50% from-background", place)}>
      <button
        type="button"
        aria-label={label}
        className="focus-ring pointer-events-auto grid size-9 place-items-center rounded-full bg-background shadow-md hover:bg-gray-50"
        onClick={onClick}
      >
        <Caret aria-hidden size={16} weight="bold" />
      </button>
    </div>
  );
}
