/*
 * Gives a business category its text and its colour. The text is looked up by id; the colour comes
 * from a hash of the id, moved on when another category in the same list has taken it. So a colour
 * holds for one list, and may differ in another.
 */
import { uniq } from "es-toolkit";
import type { PrefixedKey } from "#shared/i18n/translationResources.ts";
import { translate } from "../../../i18n/i18n.ts";

/** Several ids stand for one category. */
const CATEGORY_KEYS = new Map<string, PrefixedKey>([
  ["cross-border-ecommerce", "appstore:categoryCrossBorderEcommerce"],
  ["ecommerce-channel", "appstore:categoryCrossBorderEcommerce"],
  ["ads", "appstore:categoryAds"],
  ["marketing-ads", "appstore:categoryAds"],
  ["tool", "appstore:categoryTool"],
  ["productivity-tool", "appstore:categoryTool"],
  ["productivity-tools", "appstore:categoryTool"],
  ["social-media", "appstore:categorySocialMedia"],
  ["customer-management", "appstore:categoryCustomerManagement"],
  ["data-analysis", "appstore:categoryDataAnalysis"],
  ["data-analytics", "appstore:categoryDataAnalysis"],
  ["erp", "appstore:categoryErp"],
]);

/** A category that we have no text for is shown by its id. */
export function businessCategoryLabel(category: string): string {
  const key = CATEGORY_KEYS.get(category);
  return key ? translate(key) : category;
}

export const CATEGORY_SWATCHES = [
  "bg-tag-blue text-tag-blue-strong",
  "bg-tag-green text-tag-green-strong",
  "bg-tag-orange text-tag-orange-strong",
  "bg-tag-purple text-tag-purple-strong",
  "bg-tag-cyan text-tag-cyan-strong",
  "bg-tag-amber text-tag-amber-strong",
];

/** An index into `CATEGORY_SWATCHES` for each. The order in which they are given doesn't matter. */
export function assignCategorySwatches(categories: readonly string[]): Map<string, number> {
  const count = CATEGORY_SWATCHES.length;
  // Repeated ids would take a second swatch and leave fewer for the rest.
  const hashed = uniq(categories).map((category) => ({ category, hash: categoryHash(category) }));
  const swatches = new Map<string, number>();
  const taken = new Set<number>();
  // Earlier categories take their swatch first, so a fixed order by hash, then by id, is what
  // makes the result independent of the order given.
  for (const { category, hash } of hashed.sort((a, b) => a.hash - b.hash || a.category.localeCompare(b.category))) {
    let swatch = hash % count;
    // With six swatches, hashes 7 and 13 both start at 1, and 13 moves on to 2. Once all are taken
    // the search must stop, or it would never end; from then on swatches repeat.
    while (taken.size < count && taken.has(swatch)) swatch = (swatch + 1) % count;
    taken.add(swatch);
    swatches.set(category, swatch);
  }
  return swatches;
}

/** FNV-1a over the text's UTF-16 units. */
function categoryHash(category: string): number {
  let hash = 2_166_136_261;
  for (let index = 0; index < category.length; index++) {
    hash = Math.imul(hash ^ category.charCodeAt(index), 16_777_619);
  }
  // `Math.imul` gives signed numbers; a negative one would make `hash % count` a negative index.
  return hash >>> 0;
}
