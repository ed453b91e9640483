/** The public key in the manifest of our browser extension. The browser derives the extension's id from it. */
export const KORVANE_BROWSER_EXTENSION_KEY =
  "MIIBIjANBgkqhkiG9w0BAQEFAAOCAQ8AMIIBCgKCAQEAq/OFcXvRYvNxRs/QA946o0CYz0xM5n/y/1iyH16iirn8EZECCekp18vagaPaVwl/JRgU66Z4Y5/Za1+jc8Lr5y2mmlkT1XRs8qPcN56VAXonTUxMLfv8WQGFXNSaDzNnM0XBI9DyB6ScB3O+gbsHttLB4agdcytpAPooUN/fgiKTDuW0FM3t7BuqD2ml7zE/ZlDwoRPglufkpDMQNgiyl6mVql/Yp/5vTkYzarms252W05btaF4X3BTZzNS0ElNTuG/TL6boiHsvwfrSiyuydgJr0aypltbGPFknMM5IlZcyJegRamk2yVVQ50Y5okus5cyxq7MU68LAGmCLORalrQIDAQAB";

export const KORVANE_BROWSER_EXTENSION_ID = "lahbfjjkeeiajglinddbhbalkocodanp";
export const KORVANE_BROWSER_EXTENSION_ORIGIN = `chrome-extension://${KORVANE_BROWSER_EXTENSION_ID}`;

/** The entry of the extension's session storage that says under whose name it reports its errors. */
export const EXTENSION_ERROR_REPORT_IDENTITY_KEY = "korvane.errorReportIdentity";

/** On a page's root element: the id under which the main process knows the page. */
export const PAGE_ID_ATTRIBUTE = "data-kv-page-id";

/** The entry of the extension's session storage that holds its `ExtensionRuntime`. */
export const EXTENSION_RUNTIME_KEY = "korvane.runtime";

/** Which browser the extension runs in. It is told over DevTools: an address could come from any page. */
export interface ExtensionRuntime {
  /** The runtime store key. */
  storeId: string;
  browserServerPort: number;
  /** Goes with every request to the browser server, as `BROWSER_KEY_HEADER`. */
  browserServerKey: string;
  shellWebOrigin: string;
}

/** By its key the browser server knows a browser, and answers it about that browser only. */
export const BROWSER_KEY_HEADER = "x-korvane-browser-key";

/** On a page's root element while a picture is taken of it. The agent's overlay hides meanwhile. */
export const CAPTURING_ATTRIBUTE = "data-kv-capturing";
