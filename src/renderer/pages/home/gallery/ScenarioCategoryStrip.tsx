import type { Icon } from "@phosphor-icons/react";
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { ChartBarIcon } from "@phosphor-icons/react/ChartBar";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { ImagesIcon } from "@phosphor-icons/react/Images";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { MegaphoneIcon } from "@phosphor-icons/react/Megaphone";
import { ShoppingCartIcon } from "@phosphor-icons/react/ShoppingCart";
import { StarIcon } from "@phosphor-icons/react/Star";
import { StorefrontIcon } from "@phosphor-icons/react/Storefront";
import { useRef } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { useHiddenSides } from "../../../ui-kit/useHiddenSides.ts";
import type { ScenarioCategory } from "../templates/catalogRecords.ts";

interface ScenarioCategoryStripProps {
  categories: readonly ScenarioCategory[];
  activeCategoryId: string;
  onChange(categoryId: string): void;
}

const GLYPHS: Record<string, Icon> = {
  "shopping-cart": ShoppingCartIcon,
  "list-checks": ListChecksIcon,
  globe: GlobeIcon,
  images: ImagesIcon,
  megaphone: MegaphoneIcon,
  "chart-bar": ChartBarIcon,
  storefront: StorefrontIcon,
  "magnifying-glass": MagnifyingGlassIcon,
};
/** Fixed, so that a chip doesn't move its neighbours when it turns bold. */
const CHIP_WIDTHS: Record<string, number> = {
  featured: 100,
  product: 92,
  listing: 137,
  seo: 144,
  visual: 140,
  social: 172,
};
const USUAL_CHIP_WIDTH = 124;
const SCROLL_STEP = 240;

export function ScenarioCategoryStrip({ categories, activeCategoryId, onChange }: ScenarioCategoryStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  const hidden = useHiddenSides(strip, categories.length);
  const scrollBy = (left: number) => strip.current?.scrollBy({ left });

  return (
    <div className="relative">
      <div
        ref={strip}
        onScroll={hidden.measure}
        className="flex scroll-px-20 gap-1 overflow-x-auto [scrollbar-width:none] motion-safe:scroll-smooth"
      >
        {categories.map(({ id, label, icon }) => {
          const Glyph = GLYPHS[icon] ?? StarIcon;
          const isActive = id === activeCategoryId;
          return (
            <button
              key={id}
              type="button"
              aria-pressed={isActive}
              style={{ width: CHIP_WIDTHS[id] ?? USUAL_CHIP_WIDTH }}
              className={cn(
                "focus-ring flex h-9 shrink-0 items-center justify-center gap-1.5 rounded-full text-sm focus-visible:-outline-offset-3!",
                isActive ? "bg-gray-150 font-semibold text-primary" : "text-gray-700 hover:bg-gray-50",
              )}
              onClick={() => onChange(id)}
            >
              <Glyph
                aria-hidden
                size={20}
                weight={isActive ? "duotone" : "regular"}
                className={cn(!isActive && "text-gray-500")}
              />
              {label}
            </button>
          );
        })}
      </div>
      {hidden.left && <ScrollControl side="left" onClick={() => scrollBy(-SCROLL_STEP)} />}
      {hidden.right && <ScrollControl side="right" onClick={() => scrollBy(SCROLL_STEP)} />}
    </div>
  );
}

const SIDES = {
  left: { label: "向左查看更多分类", Caret: CaretLeftIcon, place: "left-0 bg-linear-to-r" },
  right: { label: "向右查看更多分类", Caret: CaretRightIcon, place: "right-0 justify-end bg-linear-to-l" },
};

function ScrollControl({ side, onClick }: { side: keyof typeof SIDES; onClick(): void }) {
  const { label, Caret, place } = SIDES[side];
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
