import { isAgentBrowsableUrl } from "@korvane/protocol";
import type { NativeCdpBrowser, PageInfo } from "../devtools/NativeCdpBrowser.ts";
import { BrowserToolError } from "./BrowserToolError.ts";
import { refuse } from "./ToolParams.ts";

/** One browser's pages as the tools see them: one of them is the current one. */
export class ToolPages {
  constructor(
    private readonly browser: NativeCdpBrowser,
    private readonly activePageRegistry: Map<string, string>,
    private readonly storeKey: string,
  ) {}

  list(): Promise<PageInfo[]> {
    return this.browser.listPages(this.activePageRegistry.get(this.storeKey));
  }

  /** The remembered page, else the first, else a new one. */
  async resolveToolPage(): Promise<Pick<PageInfo, "pageId" | "url">> {
    const pages = await this.list();
    const page = pages.find(({ active }) => active) ?? pages[0];
    if (!page) return { pageId: await this.open("about:blank"), url: "about:blank" };
    this.activePageRegistry.set(this.storeKey, page.pageId);
    return page;
  }

  /** The current page, for a tool that reads it or acts in it. */
  async currentWebPage(): Promise<string> {
    const { pageId, url } = await this.resolveToolPage();
    assertWebPage(url);
    return pageId;
  }

  async open(url: string): Promise<string> {
    const pageId = await this.browser.createPage(url);
    this.activePageRegistry.set(this.storeKey, pageId);
    return pageId;
  }

  async switchTo(index: number): Promise<void> {
    const { pageId } = (await this.list())[index] ?? refuse(`tab index ${index} out of range`);
    await this.browser.activatePage(pageId);
    this.activePageRegistry.set(this.storeKey, pageId);
  }

  async close(index: number | undefined): Promise<void> {
    const pages = await this.list();
    const page = pages[index ?? pages.length - 1];
    if (!page) return;
    if (pages.length === 1) refuse("cannot close the last tab");
    await this.browser.closePage(page.pageId);
    this.activePageRegistry.delete(this.storeKey);
  }
}

/**
 * A tab may have got to a local file or to the browser's own pages by other ways than our tools, and a script there
 * could go on to any other. A tab that is still waiting for its first document has no address.
 */
export function assertWebPage(url: string): void {
  if (url === "" || isAgentBrowsableUrl(url.replace(/^blob:/, ""))) return;
  throw new BrowserToolError("TOOL_RUNTIME_ERROR", "this tab shows no web page; open an http or https address first");
}
