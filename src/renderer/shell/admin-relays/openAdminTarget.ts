/*
 * Reduces an address to one of two known kinds of console page and opens it. Data assets become a
 * workspace tab unless the browser is asked for; application pages go to `openWebAdminPage` either
 * way. What is passed on is a path, without the origin.
 */
import { translate } from "../../i18n/i18n.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { openWebAdminPage } from "../web-admin/openWebAdminPage.ts";
import { webAdminOrigin } from "../web-admin/webAdminHandoff.ts";

const DATA_ASSET_LABELS = {
  datasets: "analysis:datasetDetails",
  dimensions: "analysis:dimensionDetails",
  metrics: "analysis:metricDetails",
} as const;

/** Opens the console's page about an application or a data asset. Any other address is ignored. */
export function openAdminTarget(address: string, openInBrowser: boolean): void {
  const target = parseAdminTargetUrl(address);
  if (!target) return;
  const { url, labelKey } = target;
  if (labelKey && !openInBrowser) {
    const fallbackName = translate("analysis:dataAssets");
    const workspaceOrigin = { type: "business", appCode: "data-assets", fallbackName, fallbackIcon: null } as const;
    const params = { url, name: translate(labelKey) };
    shellSlots().openWorkspaceTarget({ kind: "erp", params, workspaceOrigin }, { reuse: "navigate" });
    return;
  }
  void openWebAdminPage(url);
}

/** Only data assets open as a tab, and so have a label. */
function parseAdminTargetUrl(address: string) {
  const url = URL.parse(address);
  if (url?.origin !== webAdminOrigin() || url.username || url.password || url.hash) return null;
  // Exactly one segment may follow `app-detail-by-code`, and any query rules the address out.
  if (/^\/app\/enterprise\/app-detail-by-code\/[^/]+$/.test(url.pathname) && !url.search) return { url: url.pathname };

  const targetPath =
    url.pathname === "/data-assets" && url.searchParams.size === 1 && url.searchParams.get("targetPath");
  // For `/data-assets?targetPath=/metrics/42` the folder is `metrics`, which leads to the label
  // for metrics. `/metrics/42/edit` has a segment too many and yields no folder.
  const folder = /^\/(\w+)\/[^/?#\\]+$/.exec(targetPath || "")?.[1];
  // Searching the object's own entries keeps inherited names such as `constructor` from passing as
  // a folder.
  const [, labelKey] = Object.entries(DATA_ASSET_LABELS).find(([name]) => name === folder) ?? [];
  return labelKey ? { url: `/data-assets?targetPath=${targetPath}`, labelKey } : null;
}
