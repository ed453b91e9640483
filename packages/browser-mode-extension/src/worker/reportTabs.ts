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
    favicon: favIconUrl || null,
    active: id === active?.id,
    pageId,
  }));
  try {
    await tellServer("/tabs/snapshot", { tabs });
    if (active) await tellServer("/pages/active", { pageId: active.pageId });
  } finally {
    void sendMessage({ type: "tabs-reported" });
  }
}
