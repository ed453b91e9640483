import type { ServiceSettings } from "./serviceSettings.ts";

/** What pages get of the settings, as the JSON block with the id "settings" in the page itself. */
export type PageSettings = ReturnType<typeof toPageSettings>;

export function toPageSettings(settings: ServiceSettings) {
  const { business, gateway, webAdmin, objectStorage, releases, website, webAnalytics, errorReportDsn, feedbackKey } =
    settings;
  return { business, gateway, webAdmin, objectStorage, releases, website, webAnalytics, errorReportDsn, feedbackKey };
}
