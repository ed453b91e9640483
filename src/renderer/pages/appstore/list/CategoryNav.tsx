import { useEffect, useRef } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";

interface CategoryNavProps {
  items: { id: string; label: string }[];
  activeId: string | undefined;
  onChoose(id: string): void;
}

export function CategoryNav({ items, activeId, onChoose }: CategoryNavProps) {
  const { t } = useTranslation("appstore");
  const strip = useRef<HTMLElement>(null);
  const active = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the strip follows the active item
  useEffect(() => {
    // Not `scrollIntoView`: that would stop the page's own way to the section.
    if (strip.current && active.current)
      strip.current.scrollLeft = active.current.offsetLeft - strip.current.offsetLeft;
  }, [activeId]);

  return (
    <nav
      ref={strip}
      aria-label={t("appCategories")}
      className="flex min-w-0 flex-1 basis-full gap-1 @min-[560px]:basis-0 overflow-x-auto [scrollbar-width:none]"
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
    </nav>
  );
}
