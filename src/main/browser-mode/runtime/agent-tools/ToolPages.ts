import {
  type BrowserParams,
  type BrowserResult,
  type PageInfo,
  type RuntimeTarget,
  runtimeStoreKey,
} from "@korvane/protocol";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { DialogWatch } from "../devtools/pages/handling/PageDialogs.ts";
import type { LivePages } from "../LivePages.ts";
import { BrowserToolError, refuse } from "./BrowserToolError.ts";
import { unlessDialogOpens } from "./unlessDialogOpens.ts";

/** For so long after a press the browser lets a page open something. */
const OPENS_WITHIN_MS = 5000;

interface ToolPagesParts {
  browser: NativeCdpBrowser;
  livePages: LivePages;
  target: RuntimeTarget;
  onOpened(pageId: string): void;
}

/**
 * One browser's pages as a caller sees them. A caller that names a tab of its own works there, whatever the person has
 * in front. Any other works in the tab that was chosen last, be it by the person or by a tool.
 */
export class ToolPages {
  private readonly storeKey: string;
  private readonly ownPageId: string | undefined;

  constructor(private readonly parts: ToolPagesParts) {
    this.storeKey = runtimeStoreKey(parts.target);
    this.ownPageId = parts.target.pageId;
  }

  /** The active one is in front. */
  list(): Promise<PageInfo[]> {
    return this.parts.browser.listPages(this.chosenPageId);
  }

  /** The caller's own page. Without one: the chosen page, else the first, else a new one. */
  async currentPage(): Promise<Pick<PageInfo, "pageId" | "url">> {
    const pages = await this.list();
    const own = this.ownPageId && pages.find(({ pageId }) => pageId === this.ownPageId);
    if (own) return own;
    if (this.ownPageId) throw new BrowserToolError("PAGE_NOT_FOUND", "the tab has been closed");
    const chosen = pages.find(({ active }) => active) ?? pages[0];
    if (!chosen) return { pageId: await this.open(false), url: "about:blank" };
    this.parts.livePages.choosePage(this.storeKey, chosen.pageId);
    return chosen;
  }

  /** Its address and title, which are empty when there is no such page. */
  async describe(pageId: string): Promise<Pick<PageInfo, "pageId" | "url" | "title">> {
    const { url = "", title = "" } = (await this.list()).find((page) => page.pageId === pageId) ?? {};
    return { pageId, url, title };
  }

  /** The next look waits for what the page then fetches. */
  navigate(pageId: string, url: string): Promise<"page" | "download"> {
    const { browser } = this.parts;
    return browser.requests.follow(pageId, 0, () => browser.navigate(pageId, url));
  }

  /**
   * A page's question whether to leave it comes to the front. Whoever is typing in another tab would answer it, so the page
   * stays.
   */
  async stayIfAsked<Result>(dialogs: DialogWatch, work: () => Promise<Result>): Promise<Result> {
    const { browser } = this.parts;
    const stop = dialogs.openings.add(({ type }) => {
      // While an address is slow to answer, the person may come here. The browser tells of the question first, and only
      // then brings its tab to the front.
      const inFront = this.chosenPageId;
      if (type !== "beforeunload" || this.worksInFront || !inFront) return;
      Promise.all([dialogs.dismiss(), browser.activatePage(inFront)]).catch(() => {});
    });
    return work().finally(stop);
  }

  /** In a tab of its own, unless it turns out to be a download: that leaves no tab behind. */
  async openInNewTab(url: string, isBehind = false): Promise<BrowserResult<"browser_new_tab">> {
    const { browser, livePages } = this.parts;
    const previous = this.chosenPageId;
    const pageId = await this.open(isBehind);
    if (url === "about:blank") return { pageId };
    // Whoever didn't know of the tab would leave one behind with each try. However long its shop takes to answer, it is there.
    const reached = await this.navigate(pageId, url).catch((error: unknown) =>
      browserModeErrorCode(error) === "CDP_COMMAND_TIMEOUT" ? "page" : { error },
    );
    if (reached === "page") return { pageId };
    // The browser would go on to the tab beside the one that closes.
    if (previous && this.chosenPageId === pageId) {
      await browser.activatePage(previous).catch(() => {});
      livePages.choosePage(this.storeKey, previous);
    }
    if (previous || this.ownPageId) await browser.closePage(pageId);
    if (reached !== "download") throw reached.error;
    return { isDownload: true };
  }

  /** For callers with a tab of their own. */
  isInFront(pageId: string): boolean {
    return pageId === this.ownPageId && pageId === this.chosenPageId;
  }

  /**
   * For the agent's next piece of work: the tab that its last one has left, if anything was pressed or typed there, since a
   * page that is loaded anew would lose that. Else a new one behind, at the last address, or like the one in front.
   */
  async goOn(leftId: string | undefined, lastUrl: string | undefined): Promise<BrowserResult<"browser_new_tab">> {
    const { browser } = this.parts;
    const left = (await this.list()).find(({ pageId }) => pageId === leftId);
    if (left) {
      const { pageId } = left;
      // A page that waits for an answer can't tell.
      const { open } = await browser.dialogs.watch(pageId);
      const standsSince = open ? undefined : await browser.usedSince(pageId).catch(() => undefined);
      if (open || standsSince) return { pageId, standsSince };
    }
    const url = left?.url || lastUrl;
    if (url) return this.openInNewTab(url, true);
    const inFront = await this.currentPage();
    return this.openInNewTab(await browser.addressToGoOn(inFront.pageId).catch(() => inFront.url), true);
  }

  /** Without a choice to the one in front. */
  async switchTo(choice: BrowserParams<"browser_switch_tab">): Promise<{ pageId: string }> {
    const { pageId } = (await this.find(choice)) ?? refuse(`tab index ${choice.index} out of range`);
    if (!choice.isBehind) {
      await this.parts.browser.activatePage(pageId);
      this.parts.livePages.choosePage(this.storeKey, pageId);
    }
    return { pageId };
  }

  /** Without a choice the last one. */
  async close({ ofWork, ...choice }: BrowserParams<"browser_close_tab">): Promise<void> {
    const pages = await this.list();
    const page = await this.find({ ...choice, index: choice.index ?? pages.length - 1 });
    if (!page) return;
    // Whoever looks through several goes from one to the next.
    if (ofWork?.some((id) => this.parts.livePages.hadInFront.has(id))) refuse("the user has been there");
    if (pages.length === 1) refuse("cannot close the last tab");
    const { browser } = this.parts;
    const dialogs = await browser.dialogs.watch(page.pageId);
    // It would go with the tab, and until then the page can't tell what it holds. Another may follow.
    if (dialogs.open) await dialogs.dismiss();
    const isInUse = () => browser.mayHoldTypedText(page.pageId, ofWork !== undefined);
    if (await unlessDialogOpens(dialogs, isInUse)) refuse("the user may have typed text there, so it stays open");
    await browser.closePage(page.pageId);
    if (page.pageId === this.chosenPageId) this.parts.livePages.activePageRegistry.delete(this.storeKey);
  }

  /** A page can open another by itself, also a moment later, which then lies over the one that the person is in. */
  keepInFront<Result>(work: () => Promise<Result>): Promise<Result> {
    const { ownPageId, chosenPageId: before } = this;
    if (!ownPageId || this.worksInFront) return work();
    const stop = this.parts.browser.onOpenedBy(ownPageId, (opened) => {
      const inFront = this.chosenPageId === opened ? before : this.chosenPageId;
      // Whoever has come to this tab meanwhile may have opened it.
      if (!inFront || inFront === ownPageId) return;
      this.parts.browser.uncover(inFront, opened).catch(() => {});
    });
    return work().finally(() => setTimeout(stop, OPENS_WITHIN_MS).unref());
  }

  private async find({ pageId, index }: BrowserParams<"browser_close_tab">): Promise<PageInfo | undefined> {
    const pages = await this.list();
    if (!pageId && index !== undefined) return pages[index];
    return pages.find((page) => (pageId ? page.pageId === pageId : page.active));
  }

  /** A tab that came to the front while the person is in another would catch what they type there. */
  private async open(isBehind: boolean): Promise<string> {
    const { browser, livePages, onOpened } = this.parts;
    const pageId = await browser.createPage("about:blank", { background: isBehind });
    if (!isBehind) livePages.choosePage(this.storeKey, pageId);
    // A page may greet by a message.
    await browser.dialogs.watch(pageId);
    onOpened(pageId);
    return pageId;
  }

  private get chosenPageId(): string | undefined {
    return this.parts.livePages.activePageRegistry.get(this.storeKey);
  }

  private get worksInFront(): boolean {
    return !this.ownPageId || !this.chosenPageId || this.ownPageId === this.chosenPageId;
  }
}
