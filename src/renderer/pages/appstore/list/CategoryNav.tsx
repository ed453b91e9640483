/*
 * Draws the row of category buttons and keeps the active one in view. The parent decides which
 * item is active; a click only reports the id, and the strip moves when the new activeId comes
 * back.
 */
import { useEffect, useRef } from "react";
import en from "#resources/i18n/more/en/moreCategories.json";
import zhCN from "#resources/i18n/more/zh-CN/moreCategories.json";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { ScrollStrip } from "../../../ui-kit/navigation/ScrollStrip.tsx";

interface CategoryNavProps {
  items: { id: string; label: string }[];
  activeId: string | undefined;
  onChoose(id: string): void;
}

const TEXTS = { en, "zh-CN": zhCN };
/** An arrow may stand there. */
const MARGIN_PX = 80;

export function CategoryNav({ items, activeId, onChoose }: CategoryNavProps) {
  const { t } = useTranslation("appstore");
  const more = useTexts(TEXTS);
  // Attached to the active button alone. React updates refs before it runs effects, so the effect
  // below already finds the new button, or null when no item is active.
  const active = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the strip follows the active item
  useEffect(() => {
    // Not `scrollIntoView`: that would stop the page's own way to the section.
    const strip = active.current?.parentElement;
    // Relies on the buttons being direct children of the element that scrolls. A button at 300 px
    // puts the strip at 220, leaving 80 px on its left; for the first buttons the result is
    // negative and the browser stops at 0.
    if (strip && active.current) strip.scrollLeft = active.current.offsetLeft - MARGIN_PX;
  }, [activeId]);

  return (
    <ScrollStrip
      role="navigation"
      aria-label={t("appCategories")}
      className="flex-1 basis-full @min-[560px]:basis-0"
      content={items.length}
      more={{ left: more("left"), right: more("right") }}
    >
      {items.map(({ id, label }) => (
        <button
          key={id}
          ref={id === activeId ? active : undefined}
          type="button"
          aria-current={id === activeId ? "location" : undefined}
          onClick={() => onChoose(id)}
          className="focus-ring h-8 shrink-0 rounded-full px-3 text-muted-foreground text-sm hover:bg-gray-50 focus-visible:-outline-offset-3! aria-[current=location]:bg-gray-150 aria-[current=location]:font-medium aria-[current=location]:text-foreground"
        >
          {label}
        </button>
      ))}
    </ScrollStrip>
  );
}
