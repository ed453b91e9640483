import {
  type LivePage,
  type NativeTabsSnapshot,
  type PageContent,
  type RuntimePage,
  type RuntimeTarget,
  targetFromStoreId,
} from "@korvane/protocol";
import { BrowserToolError } from "./agent-tools/BrowserToolError.ts";
import type { PageNote } from "./agent-tools/PageNotes.ts";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";

/** The pages of the running browsers, by runtime store key. */
export class LivePages {
  /** The page that the person or the agent last chose. */
  readonly activePageRegistry = new Map<string, string>();
  /** By page id. The agent's own lie behind until the person goes there. */
  readonly hadInFront = new Set<string>();
  /** By page id, too. The one in which the agent has worked last comes last. */
  readonly notes = new Map<string, PageNote>();
  /** Only the extension knows the tabs' order and icons. */
  private readonly nativeTabRegistry = new Map<string, NativeTabsSnapshot["tabs"]>();

  constructor(private readonly getBrowser: (target: RuntimeTarget) => Promise<NativeCdpBrowser | null>) {}

  /** The tab in front, as the extension reports it. */
  setActivePage({ storeId, pageId }: RuntimePage): void {
    this.hadInFront.add(pageId);
    this.activePageRegistry.set(storeId, pageId);
  }

  setNativeTabsSnapshot({ storeId, tabs }: NativeTabsSnapshot): void {
    this.nativeTabRegistry.set(
      storeId,
      tabs.toSorted((a, b) => a.index - b.index),
    );
    const active = tabs.find((tab) => tab.active);
    if (active) this.setActivePage({ storeId, pageId: active.pageId });
  }

  forget(key: string): void {
    this.activePageRegistry.delete(key);
    this.nativeTabRegistry.delete(key);
  }

  async listLivePages(key: string): Promise<LivePage[]> {
    const browser = await this.getBrowser(targetFromStoreId(key));
    const pages = (await browser?.listPages(this.activePageRegistry.get(key))) ?? [];
    const tabs = (this.nativeTabRegistry.get(key) ?? []).filter((tab) => pages.some(isTabOf(tab.pageId)));
    // What the extension hasn't reported yet is open all the same.
    const unreported = pages.filter((page) => !tabs.some(isTabOf(page.pageId)));
    const listed = [...tabs, ...unreported.map((page) => ({ ...page, favicon: null }))];
    return listed.map(({ pageId, favicon, title, url, active }) => ({ pageId, favicon, title, url, active }));
  }

  async readPageContent({ storeId, pageId }: RuntimePage): Promise<PageContent> {
    const browser = await this.getBrowser(targetFromStoreId(storeId));
    if (!browser) throw new BrowserToolError("PAGE_NOT_FOUND", `runtime for ${storeId} not found`);
    const page = (await browser.listPages()).find((listed) => listed.pageId === pageId);
    if (!page) throw new BrowserToolError("PAGE_NOT_FOUND", `pageId ${pageId} not found`);
    return { pageId, url: page.url, title: page.title, text: await browser.getText(pageId) };
  }
}

const isTabOf = (wanted: string) => (tab: { pageId: string }) => tab.pageId === wanted;
