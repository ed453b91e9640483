/*
 * Defines the gallery's categories and derives a template's category from its domain and its cover
 * tone from that category. An id missing from the domain map falls back to "featured", and a
 * category without a tone of its own to "neutral", so new data still gets a card.
 */
import type { ScenarioCategory, ScenarioCoverTone } from "./catalogRecords.ts";

/** In strip order. "featured" is a view: it is a template's own category only when its domain is unknown. */
export const SCENARIO_CATEGORIES: readonly ScenarioCategory[] = [
  { id: "featured", label: "精选", icon: "star" },
  { id: "product", label: "选品", icon: "shopping-cart" },
  { id: "listing", label: "Listing 优化", icon: "list-checks" },
  { id: "seo", label: "SEO & GEO", icon: "globe" },
  { id: "visual", label: "生图生视频", icon: "images" },
  { id: "ads", label: "广告投放", icon: "megaphone" },
  { id: "analysis", label: "经营分析", icon: "chart-bar" },
  { id: "social", label: "社媒与邮件营销", icon: "megaphone" },
  { id: "storefront", label: "店铺装修", icon: "storefront" },
  { id: "market", label: "市场调研", icon: "magnifying-glass" },
];

/**
 * Each value must be an id from the list above. A domain that is new in the records needs an entry
 * here, or its templates land in "featured".
 */
const DOMAIN_CATEGORY_IDS = new Map([
  ["recvvKfdwM8aFa", "product"],
  ["recvvKfdwMkGRU", "listing"],
  ["recvvKfdwM9uqI", "seo"],
  ["recvvKfdwMgOlr", "visual"],
  ["recvvKfdwMXHQn", "ads"],
  ["recvvKfdwM4Zu9", "analysis"],
  ["recvvKfdwMKT6o", "social"],
  ["recvvKfdwM7jYT", "storefront"],
  ["recvvKfdwMJRUU", "market"],
]);

export function categoryOfDomain(domainId = ""): string {
  return DOMAIN_CATEGORY_IDS.get(domainId) ?? "featured";
}

/**
 * A "market" template is warm and an "ads" one cool, while "listing", "featured" and unknown ids
 * are neutral.
 */
export function categoryTone(categoryId: string): ScenarioCoverTone {
  if (categoryId === "product" || categoryId === "market") return "warm";
  if (categoryId === "ads" || categoryId === "seo") return "cool";
  return "neutral";
}
