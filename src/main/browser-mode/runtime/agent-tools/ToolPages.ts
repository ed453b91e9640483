import { isAgentBrowsableUrl } from "@korvane/protocol";
import type { NativeCdpBrowser, PageInfo } from "../devtools/NativeCdpBrowser.ts";
import { BrowserToolError } from "./BrowserToolError.ts";
import { refuse } from "./ToolParams.ts";

const NO_WEB_PAGE = "this tab shows no web page; open an http or https address first";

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
    this.assertWebPage(url);
    return pageId;
  }

  /** Fails when the tab shows anything but a web page. */
  async webPage(pageId: string): Promise<Pick<PageInfo, "url" | "title">> {
    const { url = "", title = "" } = (await this.list()).find((page) => page.pageId === pageId) ?? {};
    this.assertWebPage(url);
    return { url, title };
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

  /**
   * A tab may have got to a local file or to the browser's own pages by other ways than our tools, and a script there
   * could go on to any other. A tab that is still waiting for its first document has no address.
   */
  private assertWebPage(url: string): void {
    const address = url.replace(/^blob:/, "");
    if (url === "" || (isAgentBrowsableUrl(address) && !this.isDebuggingAddress(address))) return;
    throw new BrowserToolError("TOOL_RUNTIME_ERROR", NO_WEB_PAGE);
  }

  /** A tab can move on between our look at its address and the script's start, so the script looks again. */
  guarded(expression: string): string {
    const port = JSON.stringify(this.browser.debuggingPort);
    const isOffLimits = `!/^(https?|about|blob|chrome-error):$/.test(location.protocol) || location.port === ${port}`;
    return `if (${isOffLimits}) throw new Error("${NO_WEB_PAGE}");\n${expression}`;
  }

  /** The browser obeys a page of its own debugging port in everything, reading files included. Many hosts lead there. */
  private isDebuggingAddress(url: string): boolean {
    return new URL(url).port === this.browser.debuggingPort;
  }
}
