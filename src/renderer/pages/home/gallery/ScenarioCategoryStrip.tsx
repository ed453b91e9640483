/*
 * Shows the categories as a row of chips in a scrolling strip, with the active one highlighted.
 * Which one is active belongs to the caller: a click only reports an id, and the look changes once
 * a new activeCategoryId comes in. Icons and widths come from the tables here, with a usual value
 * for a category that they don't have.
 */
import type { Icon } from "@phosphor-icons/react";
import { ChartBarIcon } from "@phosphor-icons/react/ChartBar";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { ImagesIcon } from "@phosphor-icons/react/Images";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { MegaphoneIcon } from "@phosphor-icons/react/Megaphone";
import { ShoppingCartIcon } from "@phosphor-icons/react/ShoppingCart";
import { StarIcon } from "@phosphor-icons/react/Star";
import { StorefrontIcon } from "@phosphor-icons/react/Storefront";
import { cn } from "../../../ui-kit/cn.ts";
import { ScrollStrip } from "../../../ui-kit/navigation/ScrollStrip.tsx";
import type { ScenarioCategory } from "../templates/catalogRecords.ts";

interface ScenarioCategoryStripProps {
  categories: readonly ScenarioCategory[];
  activeCategoryId: string;
  onChange(categoryId: string): void;
}

/**
 * Keys are the icon names that the categories carry. A new name needs an import and an entry here;
 * until then its chip shows a star.
 */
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
/**
 * In pixels, as React takes a bare number for a width. A chip neither grows nor shrinks, so a
 * category with a longer label needs an entry above: listing gets 137, while an id that isn't
 * there gets 124.
 */
const USUAL_CHIP_WIDTH = 124;
const MORE = { left: "向左查看更多分类", right: "向右查看更多分类" };

export function ScenarioCategoryStrip({ categories, activeCategoryId, onChange }: ScenarioCategoryStripProps) {
  return (
    <ScrollStrip content={categories.length} more={MORE}>
      {categories.map(({ id, label, icon }) => {
        const Glyph = GLYPHS[icon] ?? StarIcon;
        // Also drives aria-pressed, which tells a screen reader what the colours show. If no id
        // matches, no chip is highlighted. A click on the active chip is reported too, so the
        // caller has to cope with an id that it already has.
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
    </ScrollStrip>
  );
}
