// The application knows a tab by its page id. They are kept in the session's storage: the worker is stopped when idle.
import { chrome, type Tab } from "./chrome.ts";

export type KnownTab = Tab & { pageId: string };

const keyOf = (tabId: number) => `pageId:${tabId}`;

export function rememberPageId(tabId: number, pageId: string): Promise<void> {
  return chrome.storage.session.set({ [keyOf(tabId)]: pageId });
}

/** A new tab's page may ask for something before the application has named it. */
export async function waitForPageId(tabId: number): Promise<string> {
  for (let look = 0; look < 50; look++) {
    const pageId = (await chrome.storage.session.get<string>(keyOf(tabId)))[keyOf(tabId)];
    if (pageId) return pageId;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  throw new Error("The application hasn't said which page this is");
}

export function forgetPageId(tabId: number): Promise<void> {
  return chrome.storage.session.remove(keyOf(tabId));
}

/** The tabs that have ever shown a page with our content script. */
export async function knownTabs(filter: Parameters<typeof chrome.tabs.query>[0] = {}): Promise<KnownTab[]> {
  const tabs = await chrome.tabs.query(filter);
  const pageIds = await chrome.storage.session.get<string>(tabs.map(({ id }) => keyOf(id)));
  return tabs.flatMap((tab) => {
    const pageId = pageIds[keyOf(tab.id)];
    return pageId ? [{ ...tab, pageId }] : [];
  });
}

/** The tab that the person chose last. */
export async function activeTab(): Promise<KnownTab | undefined> {
  return (await knownTabs({ active: true, lastFocusedWindow: true }))[0];
}
