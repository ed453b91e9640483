import { isAgentBrowsableUrl } from "@korvane/protocol";
import type { NativeCdpBrowser, PageInfo } from "../devtools/NativeCdpBrowser.ts";
import type { LivePages } from "../LivePages.ts";
import { BrowserToolError } from "./BrowserToolError.ts";
import { browsableUrl, refuse } from "./ToolParams.ts";

const NO_WEB_PAGE = "this tab shows no web page; open an http or https address first";

/** One browser's pages as the tools see them: one of them is the current one. */
export class ToolPages {
  constructor(
    private readonly browser: NativeCdpBrowser,
    private readonly livePages: LivePages,
    private readonly storeKey: string,
    /**
     * The browser server's, and every browser's debugging port. A browser obeys a page of that port in everything,
     * reading cookies and files included. Many hosts lead there, so the port alone decides.
     */
    private readonly offLimitsPorts: string[],
  ) {}

  list(): Promise<PageInfo[]> {
    return this.browser.listPages(this.livePages.activePageRegistry.get(this.storeKey));
  }

  /** The remembered page, else the first, else a new one. */
  async resolveToolPage(): Promise<Pick<PageInfo, "pageId" | "url">> {
    const pages = await this.list();
    const page = pages.find(({ active }) => active) ?? pages[0];
    if (!page) return { pageId: await this.open("about:blank"), url: "about:blank" };
    this.livePages.choosePage(this.storeKey, page.pageId);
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

  /** Fails for an address that no tool may open. */
  openable(url: string): string {
    return this.isOffLimits(browsableUrl(url)) ? refuse("url leads to a port of the application itself") : url;
  }

  async open(url: string): Promise<string> {
    const pageId = await this.browser.createPage(url);
    this.livePages.choosePage(this.storeKey, pageId);
    return pageId;
  }

  /** In a tab of its own, unless it turns out to be a download: the current tab then stays the current one. */
  async openInNewTab(url: string): Promise<"page" | "download"> {
    const current = this.livePages.activePageRegistry.get(this.storeKey);
    const pageId = await this.open("about:blank");
    const reached = await this.browser.navigate(pageId, url);
    if (reached === "download" && current) {
      this.livePages.choosePage(this.storeKey, current);
      await this.browser.closePage(pageId);
    }
    return reached;
  }

  async switchTo(index: number): Promise<void> {
    const { pageId } = (await this.list())[index] ?? refuse(`tab index ${index} out of range`);
    await this.browser.activatePage(pageId);
    this.livePages.choosePage(this.storeKey, pageId);
  }

  async close(index: number | undefined): Promise<void> {
    const pages = await this.list();
    const page = pages[index ?? pages.length - 1];
    if (!page) return;
    if (pages.length === 1) refuse("cannot close the last tab");
    await this.browser.closePage(page.pageId);
    if (page.active) this.livePages.activePageRegistry.delete(this.storeKey);
  }

  /**
   * A tab may have got to a local file or to the browser's own pages by other ways than our tools, and a script there
   * could go on to any other. A tab that is still waiting for its first document has no address.
   */
  private assertWebPage(url: string): void {
    const address = url.replace(/^blob:/, "");
    if (url === "" || (isAgentBrowsableUrl(address) && !this.isOffLimits(address))) return;
    throw new BrowserToolError("TOOL_RUNTIME_ERROR", NO_WEB_PAGE);
  }

  /** A tab can move on between our look at its address and the script's start, so the script looks again. */
  guarded(expression: string): string {
    const isAtPort = `${JSON.stringify(this.offLimitsPorts)}.includes(location.origin.split(":").pop())`;
    const isOffLimits = `!/^(https?|about|blob|chrome-error):$/.test(location.protocol) || ${isAtPort}`;
    return `if (${isOffLimits}) throw new Error("${NO_WEB_PAGE}");\n${expression}`;
  }

  private isOffLimits(url: string): boolean {
    return this.offLimitsPorts.includes(new URL(url).port);
  }
}
