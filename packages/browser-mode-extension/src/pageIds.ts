// The application knows a tab by its page id, which is the browser's own name for what can be debugged there. So it is
// asked of the browser: nothing that a page says could make it pass for another.
import { chrome, type Tab } from "./chrome.ts";

export type KnownTab = Tab & { pageId: string };

export async function pageIdOf(tabId: number): Promise<string> {
  const pageId = (await pageIdsByTab()).get(tabId);
  if (!pageId) throw new Error("The tab has gone");
  return pageId;
}

/** Whatever they show. */
export async function knownTabs(filter: Parameters<typeof chrome.tabs.query>[0] = {}): Promise<KnownTab[]> {
  const [tabs, pageIds] = await Promise.all([chrome.tabs.query(filter), pageIdsByTab()]);
  return tabs.flatMap((tab) => {
    const pageId = pageIds.get(tab.id);
    return pageId ? [{ ...tab, pageId }] : [];
  });
}

/** The tab that the person chose last. */
export async function activeTab(): Promise<KnownTab | undefined> {
  return (await knownTabs({ active: true, lastFocusedWindow: true }))[0];
}

async function pageIdsByTab(): Promise<Map<number | undefined, string>> {
  const targets = await chrome.debugger.getTargets();
  return new Map(targets.filter(({ type }) => type === "page").map(({ tabId, id }) => [tabId, id]));
}
