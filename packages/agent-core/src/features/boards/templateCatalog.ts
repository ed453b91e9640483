/*
 * Holds the ready-made boards that can be installed, each joined from a JSON data file and an SVG
 * drawing at build time. `contentOf` gives the lines of a template's board and `describeTemplate`
 * its entry in a list, both in the locale that the caller passes.
 */
import type { AgentUiLocale, BoardTemplate } from "@korvane/protocol";
import adsCampaigns from "../../../catalog/board-templates/ads-campaigns.json";
import adsCampaignsDrawing from "../../../catalog/board-templates/ads-campaigns.svg?raw";
import adsSearchTerms from "../../../catalog/board-templates/ads-search-terms.json";
import adsSearchTermsDrawing from "../../../catalog/board-templates/ads-search-terms.svg?raw";
import vendorInventory from "../../../catalog/board-templates/vendor-inventory.json";
import vendorInventoryDrawing from "../../../catalog/board-templates/vendor-inventory.svg?raw";
import vendorSales from "../../../catalog/board-templates/vendor-sales.json";
import vendorSalesDrawing from "../../../catalog/board-templates/vendor-sales.svg?raw";
import weeklyReview from "../../../catalog/board-templates/weekly-review.json";
import weeklyReviewDrawing from "../../../catalog/board-templates/weekly-review.svg?raw";

/** A ready-made board, as its data file holds it. */
export interface CatalogTemplate {
  code: string;
  /** The application that a member needs for it. */
  appType?: string;
  /** On the web console. */
  previewUrl: string | null;
  /** The source of a small picture. */
  drawing?: string;
  /**
   * The `Record` asks for every locale, so a data file that lacks one fails the type check, and
   * lookups need no fallback.
   */
  texts: Record<AgentUiLocale, { name: string; description: string; domain: string; markdown: string[] }>;
}

/**
 * The drawing comes after the spread, so it would win over a `drawing` in the data file.
 */
export const TEMPLATE_CATALOG: CatalogTemplate[] = [
  { ...vendorSales, drawing: vendorSalesDrawing },
  { ...adsCampaigns, drawing: adsCampaignsDrawing },
  { ...weeklyReview, drawing: weeklyReviewDrawing },
  { ...vendorInventory, drawing: vendorInventoryDrawing },
  { ...adsSearchTerms, drawing: adsSearchTermsDrawing },
];

/** The lines of the board that it makes. */
export const contentOf = ({ texts }: CatalogTemplate, locale: AgentUiLocale) => texts[locale].markdown;

/**
 * The drawing is percent-encoded because a bare `#`, as in a color, would end the data URL: `#fff`
 * becomes `%23fff`. A template without an `appType` gets no such key at all, while a missing
 * drawing gives null.
 */
export function describeTemplate(
  { code, appType, previewUrl, drawing, texts }: CatalogTemplate,
  locale: AgentUiLocale,
  installedCount: number,
): BoardTemplate {
  const { name, description, domain } = texts[locale];
  return {
    templateCode: code,
    templateName: name,
    description,
    previewUrl,
    previewImage: drawing ? `data:image/svg+xml,${encodeURIComponent(drawing)}` : null,
    ...(appType && { appType }),
    templateType: domain,
    installedCount,
    isInstalled: installedCount > 0,
  };
}
