import {
  type LivePage,
  type NativeTabsSnapshot,
  type PageContent,
  type RuntimePage,
  type RuntimeTarget,
  targetFromStoreId,
} from "@korvane/protocol";
import { BrowserToolError } from "./agent-tools/BrowserToolError.ts";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";

const MAX_PAGE_TEXT_LENGTH = 5000;

/** The pages of the running browsers, by runtime store key. */
export class LivePages {
  /** The page that the person or the agent last chose. */
  readonly activePageRegistry = new Map<string, string>();
  /** Only the extension knows the tabs' order and icons. */
  private readonly nativeTabRegistry = new Map<string, NativeTabsSnapshot["tabs"]>();

  constructor(private readonly getBrowser: (target: RuntimeTarget) => Promise<NativeCdpBrowser | null>) {}

  setNativeTabsSnapshot({ storeId, tabs }: NativeTabsSnapshot): void {
    this.nativeTabRegistry.set(
      storeId,
      tabs.toSorted((a, b) => a.index - b.index),
    );
    const active = tabs.find((tab) => tab.active);
    if (active) this.activePageRegistry.set(storeId, active.pageId);
  }

  forget(key: string): void {
    this.activePageRegistry.delete(key);
    this.nativeTabRegistry.delete(key);
  }

  async listLivePages(key: string): Promise<LivePage[]> {
    const browser = await this.getBrowser(targetFromStoreId(key));
    const pages = (await browser?.listPages(this.activePageRegistry.get(key))) ?? [];
    const tabs = this.nativeTabRegistry.get(key)?.filter((tab) => pages.some(({ pageId }) => pageId === tab.pageId));
    const listed = tabs ?? pages.map((page) => ({ ...page, favicon: null }));
    return listed.map(({ pageId, favicon, title, url, active }) => ({ pageId, favicon, title, url, active }));
  }

  async readPageContent({ storeId, pageId }: RuntimePage): Promise<PageContent> {
    const browser = await this.getBrowser(targetFromStoreId(storeId));
    if (!browser) throw new BrowserToolError("PAGE_NOT_FOUND", `runtime for ${storeId} not found`);
    const page = (await browser.listPages()).find((listed) => listed.pageId === pageId);
    if (!page) throw new BrowserToolError("PAGE_NOT_FOUND", `pageId ${pageId} not found`);
    return { pageId, url: page.url, title: page.title, text: await browser.getText(pageId, MAX_PAGE_TEXT_LENGTH) };
  }
}
