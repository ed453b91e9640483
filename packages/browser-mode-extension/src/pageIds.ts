// The application knows a tab by its page id, which is the browser's own name for what can be debugged there. So it is
// asked of the browser: nothing that a page says could make it pass for another.
import { type BrowserWindow, chrome, type Tab } from "./chrome.ts";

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
  const window = await windowInUse();
  return window && (await knownTabs({ active: true, windowId: window.id }))[0];
}

/** The one with the keyboard, else the last that had it. There is none once all have closed. */
export async function windowInUse(): Promise<BrowserWindow | undefined> {
  // For the browser, one that has only opened behind the person's has had it, too.
  const last = await chrome.windows.getLastFocused().catch(() => undefined);
  return [last, ...(await chrome.windows.getAll())].find((window) => window?.focused) ?? last;
}

async function pageIdsByTab(): Promise<Map<number | undefined, string>> {
  const targets = await chrome.debugger.getTargets();
  return new Map(targets.filter(({ type }) => type === "page").map(({ tabId, id }) => [tabId, id]));
}
