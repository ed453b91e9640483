import { tellServer } from "../browserServer.ts";
import { chrome } from "../chrome.ts";

/** The application counts a store's first visit to its marketplace. It needs the host only. */
export function reportVisitedSites(): void {
  chrome.tabs.onUpdated.addListener((_tabId, { url }) => {
    if (!url?.startsWith("http")) return;
    tellServer("/telemetry/channel-console-entered", { url: new URL(url).origin }).catch(console.warn);
  });
}
