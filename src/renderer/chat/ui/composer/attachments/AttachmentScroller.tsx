import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";

const ENDS = {
  left: { sign: -1, Icon: CaretLeftIcon, label: "scrollLeft", look: "left-0 justify-start bg-linear-to-r pl-1.5" },
  right: { sign: 1, Icon: CaretRightIcon, label: "scrollRight", look: "right-0 justify-end bg-linear-to-l pr-1.5" },
} as const;

/** One row of chips without a scrollbar. Where more lies beyond an edge, a button brings the next chip. */
export function AttachmentScroller({ children }: { children: ReactNode }) {
  const texts = useTexts(chatControlTexts);
  const rowRef = useRef<HTMLDivElement>(null);
  const [canGoLeft, setCanGoLeft] = useState(false);
  const [canGoRight, setCanGoRight] = useState(false);

  const measure = useCallback(() => {
    if (!rowRef.current) return;
    const { scrollLeft, scrollWidth, clientWidth } = rowRef.current;
    setCanGoLeft(scrollLeft > 1);
    setCanGoRight(scrollLeft < scrollWidth - clientWidth - 1);
  }, []);

  // A chip also grows by itself, when its picture doesn't load and a card takes its place.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other children are other elements to watch
  useLayoutEffect(() => {
    const row = rowRef.current;
    const observer = new ResizeObserver(measure);
    for (const element of row ? [row, ...row.children] : []) observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [measure, children]);

  function step(sign: number) {
    const row = rowRef.current;
    if (!row) return;
    const width = row.firstElementChild?.clientWidth ?? row.clientWidth;
    const gap = Number.parseFloat(getComputedStyle(row).columnGap) || 0;
    row.scrollBy({ left: sign * (width + gap), behavior: "smooth" });
  }

  const openEnds = [...(canGoLeft ? [ENDS.left] : []), ...(canGoRight ? [ENDS.right] : [])];
  return (
    <div className="relative shrink-0">
      <div
        ref={rowRef}
        onScroll={measure}
        className="flex gap-2 overflow-x-auto px-3 pt-3 pb-0.5 [scrollbar-width:none]"
      >
        {children}
      </div>
      {openEnds.map(({ sign, Icon, label, look }) => (
        <div
          key={label}
          className={cn(
            "pointer-events-none absolute top-2 bottom-0 flex w-12 items-center from-background from-40%",
            look,
          )}
        >
          <button
            type="button"
            aria-label={texts(label)}
            onClick={() => step(sign)}
            className="focus-ring pointer-events-auto grid size-6 place-items-center rounded-full border border-input bg-background text-gray-600 hover:bg-gray-50"
          >
            <Icon aria-hidden size={12} weight="bold" />
          </button>
        </div>
      ))}
    </div>
  );
}
