import type { AgentUiLocale, BoardTemplate } from "@korvane/protocol";
import adsCampaigns from "../../../catalog/board-templates/ads-campaigns.json";
import adsSearchTerms from "../../../catalog/board-templates/ads-search-terms.json";
import vendorInventory from "../../../catalog/board-templates/vendor-inventory.json";
import vendorSales from "../../../catalog/board-templates/vendor-sales.json";
import weeklyReview from "../../../catalog/board-templates/weekly-review.json";

/** A ready-made board, as its data file holds it. */
export interface CatalogTemplate {
  code: string;
  /** The application that a member needs for it. */
  appType?: string;
  /** On the web console. */
  previewUrl: string | null;
  texts: Record<AgentUiLocale, { name: string; description: string; domain: string; markdown: string[] }>;
}

export const TEMPLATE_CATALOG: CatalogTemplate[] = [
  vendorSales,
  adsCampaigns,
  weeklyReview,
  vendorInventory,
  adsSearchTerms,
];

export function describeTemplate(
  { code, appType, previewUrl, texts }: CatalogTemplate,
  locale: AgentUiLocale,
  installedCount: number,
): BoardTemplate {
  const { name, description, domain } = texts[locale];
  return {
    templateCode: code,
    templateName: name,
    description,
    previewUrl,
    previewImage: null,
    ...(appType && { appType }),
    templateType: domain,
    installedCount,
    isInstalled: installedCount > 0,
  };
}
