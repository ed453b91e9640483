import type { NativeTabsSnapshot } from "@korvane/protocol";
import { tellServer } from "../browserServer.ts";
import { sendMessage } from "../messages.ts";
import { activeTab, knownTabs } from "../pageIds.ts";

/** Tells the application the tabs in their order and which one is in front, and then the side panels. */
export async function reportTabs(): Promise<void> {
  const [known, active] = await Promise.all([knownTabs(), activeTab()]);
  const tabs: NativeTabsSnapshot["tabs"] = known.map(({ id, title = "", url = "", favIconUrl, pageId }, index) => ({
    tabId: id,
    index,
    title,
    url,
    // One that stands in the address itself can have megabytes.
    favicon: favIconUrl?.startsWith("http") ? favIconUrl : null,
    active: id === active?.id,
    pageId,
  }));
  try {
    // The agent has to know the tab in front, also when a page has made the list too long to be taken.
    await Promise.all([
      active && tellServer("/pages/active", { pageId: active.pageId }),
      tellServer("/tabs/snapshot", { tabs }),
    ]);
  } finally {
    void sendMessage({ type: "tabs-reported" });
  }
}
