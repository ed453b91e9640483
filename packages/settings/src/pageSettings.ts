import type { ServiceSettings } from "./serviceSettings.ts";

/** What pages get of the settings, as the JSON block with the id "settings" in the page itself. */
export type PageSettings = ReturnType<typeof toPageSettings>;

interface ApplicationFacts {
  /** To be masked in error reports. */
  homeDir: string;
  /** The application isn't packaged. */
  isDevelopment: boolean;
  /** This launch was to have local services, and couldn't start them. */
  lacksLocalServices: boolean;
  /** A developer's mark, by which the services know the requests of a test. */
  testTag: string | null;
}

const PLAIN_APPLICATION: ApplicationFacts = {
  homeDir: "",
  isDevelopment: false,
  lacksLocalServices: false,
  testTag: null,
};

export function toPageSettings(settings: ServiceSettings, application = PLAIN_APPLICATION) {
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
  return { ...addresses, webAnalytics, errorReportDsn, feedbackKey, ...application };
}
