import type { ServiceSettings } from "./serviceSettings.ts";

/** What pages get of the settings, as the JSON block with the id "settings" in the page itself. */
export type PageSettings = ReturnType<typeof toPageSettings>;

/** `homeDir` is there to be masked in error reports. `isDevelopment`: the application isn't packaged. */
export function toPageSettings(settings: ServiceSettings, { homeDir = "", isDevelopment = false } = {}) {
  const { business, gateway, webAdmin, objectStorage, releases, website, webAnalytics, errorReportDsn, feedbackKey } =
    settings;
  const addresses = {
    business,
    gateway,
    webAdmin,
    objectStorage,
    releases,
    website,
    contactQrImage: settings.contactQrImage,
  };
  return { ...addresses, webAnalytics, errorReportDsn, feedbackKey, homeDir, isDevelopment };
}
