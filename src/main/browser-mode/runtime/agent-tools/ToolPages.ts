import {
  type BrowserParams,
  type BrowserResult,
  type ChosenTab,
  isAgentBrowsableUrl,
  type PageInfo,
  type RuntimeTarget,
  runtimeStoreKey,
} from "@korvane/protocol";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { DialogWatch } from "../devtools/pages/handling/PageDialogs.ts";
import type { LivePages } from "../LivePages.ts";
import { BrowserToolError, refuse } from "./BrowserToolError.ts";
import { isFilledIn, PageNotes } from "./PageNotes.ts";
import { unlessDialogOpens } from "./unlessDialogOpens.ts";

/** For so long after a press the browser lets a page open something. */
const OPENS_WITHIN_MS = 5000;
/** So many tabs stay in which something is filled in, of those that nobody has looked at. */
const MOST_FILLED_IN = 10;

/**
 * One browser's pages as a caller sees them. A caller that names a tab of its own works there, whatever the person has
 * in front. Any other works in the tab that was chosen last, be it by the person or by a tool.
 */
export class ToolPages {
  readonly notes: PageNotes;
  private readonly storeKey: string;

  constructor(
    private readonly browser: NativeCdpBrowser,
    private readonly livePages: LivePages,
    private readonly target: RuntimeTarget,
    private readonly onOpened: (pageId: string) => void,
  ) {
    this.storeKey = runtimeStoreKey(target);
    this.notes = new PageNotes(browser, livePages.notes, livePages.hadInFront, target);
  }

  /** The active one is in front. */
  list(): Promise<PageInfo[]> {
    return this.browser.listPages(this.chosenPageId);
  }

  /** The caller's own page. Without one: the chosen page, else the first, else a new one. */
  async currentPage(): Promise<Pick<PageInfo, "pageId" | "url">> {
    const pages = await this.list();
    const own = this.target.pageId && pages.find(({ pageId }) => pageId === this.target.pageId);
    if (own) return own;
    if (this.target.pageId) throw new BrowserToolError("PAGE_NOT_FOUND", "the tab has been closed");
    const chosen = pages.find(({ active }) => active) ?? pages[0];
    if (!chosen) return { pageId: await this.open(false), url: "about:blank" };
    this.livePages.activePageRegistry.set(this.storeKey, chosen.pageId);
    return chosen;
  }

  /** Its address and title, which are empty when there is no such page. */
  async describe(pageId: string): Promise<Pick<PageInfo, "pageId" | "url" | "title">> {
    const { url = "", title = "" } = (await this.list()).find((page) => page.pageId === pageId) ?? {};
    return { pageId, url, title };
  }

  /** The next look waits for what the page then fetches. */
  navigate(pageId: string, url: string): Promise<"page" | "download"> {
    return this.browser.requests.follow(pageId, 0, () => this.browser.navigate(pageId, url));
  }

  /**
   * A page's question whether to leave it comes to the front. Whoever is typing in another tab would answer it, so the page
   * stays.
   */
  async stayIfAsked<Result>(dialogs: DialogWatch, work: () => Promise<Result>): Promise<Result> {
    const stop = dialogs.openings.add(({ type }) => {
      // While an address is slow to answer, the person may come here. The browser tells of the question first, and only
      // then brings its tab to the front.
      const inFront = this.chosenPageId;
      if (type !== "beforeunload" || this.worksInFront || !inFront) return;
      Promise.all([dialogs.dismiss(), this.browser.activatePage(inFront)]).catch(() => {});
    });
    return work().finally(stop);
  }

  /** In a tab of its own, unless it turns out to be a download: that leaves no tab behind. */
  async openInNewTab(url: string, isBehind = false): Promise<BrowserResult<"browser_new_tab">> {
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
      await this.browser.activatePage(previous).catch(() => {});
      this.livePages.activePageRegistry.set(this.storeKey, previous);
    }
    if (previous || this.target.pageId) await this.browser.closePage(pageId);
    if (reached !== "download") throw reached.error;
    return { isDownload: true };
  }

  /** For callers with a tab of their own. */
  isInFront(pageId: string): boolean {
    return pageId === this.target.pageId && pageId === this.chosenPageId;
  }

  /**
   * For the chat's next message: the tab that it has left, while that shows the same page, if loading it anew would lose
   * something. Else a new one behind, at its last address, or like the one in front.
   */
  async goOn(lastUrl: string | undefined): Promise<BrowserResult<"browser_new_tab">> {
    const [pageId = "", note] = this.notes.ofChat().at(-1) ?? [];
    const left = await note?.left;
    if (left && (await this.notes.shownAsLeft(pageId, note))) {
      const { use, pressAway } = await this.notes.protect(pageId);
      // What a script has made has no address of its own.
      if (pressAway || use !== "looked" || !isAgentBrowsableUrl(left.url)) return this.asItStands(pageId);
    }
    return this.begin([left?.url, lastUrl].find((it) => it && isAgentBrowsableUrl(it)));
  }

  /** Behind. Without an address it is like the one in front. */
  async begin(url: string | undefined): Promise<BrowserResult<"browser_new_tab">> {
    if (url) return this.openInNewTab(url, true);
    const inFront = await this.currentPage();
    return this.openInNewTab(await this.browser.addressToGoOn(inFront.pageId).catch(() => inFront.url), true);
  }

  /** Without a choice to the one in front. */
  async switchTo(choice: BrowserParams<"browser_switch_tab">): Promise<ChosenTab> {
    const { pageId } = (await this.find(choice)) ?? refuse(`tab index ${choice.index} out of range`);
    if (!choice.isBehind) {
      await this.browser.activatePage(pageId);
      this.livePages.activePageRegistry.set(this.storeKey, pageId);
    }
    await this.notes.protect(pageId);
    return this.asItStands(pageId);
  }

  /** Without a choice the last one. */
  async close({ ofWork, ofKind, ...choice }: BrowserParams<"browser_close_tab">): Promise<void> {
    const pages = await this.list();
    const page = await this.find({ ...choice, index: choice.index ?? pages.length - 1 });
    if (!page) return;
    // Whoever looks through several goes from one to the next.
    const isVisited = (id: string) => this.livePages.hadInFront.has(id);
    if (ofWork?.some(isVisited)) refuse("the user has been there");
    const unseen = pages.map(({ pageId }) => pageId).filter((id) => ofKind?.includes(id) && !isVisited(id));
    const filledIn = unseen.filter((id) => isFilledIn(this.notes.update(id)));
    if (filledIn.slice(-MOST_FILLED_IN).includes(page.pageId)) refuse("the user may come for what is filled in there");
    if (pages.length === 1) refuse("cannot close the last tab");
    const dialogs = await this.browser.dialogs.watch(page.pageId);
    // It would go with the tab, and until then the page can't tell what it holds. Another may follow.
    if (dialogs.open) await dialogs.dismiss();
    const isInUse = () => this.browser.mayHoldTypedText(page.pageId);
    if (await unlessDialogOpens(dialogs, isInUse)) refuse("the user may have typed text there, so it stays open");
    await this.browser.closePage(page.pageId);
    if (page.pageId === this.chosenPageId) this.livePages.activePageRegistry.delete(this.storeKey);
  }

  /** A page can open another by itself, also a moment later, which then lies over the one that the person is in. */
  keepInFront<Result>(work: () => Promise<Result>): Promise<Result> {
    const { pageId: ownPageId } = this.target;
    const before = this.chosenPageId;
    if (!ownPageId || this.worksInFront) return work();
    const stop = this.browser.onOpenedBy(ownPageId, (opened) => {
      const inFront = this.chosenPageId === opened ? before : this.chosenPageId;
      // Whoever has come to this tab meanwhile may have opened it.
      if (!inFront || inFront === ownPageId) return;
      this.browser.uncover(inFront, opened).catch(() => {});
    });
    return work().finally(() => setTimeout(stop, OPENS_WITHIN_MS).unref());
  }

  private async asItStands(pageId: string): Promise<ChosenTab> {
    // Behind a dialog it can't tell.
    const { open } = await this.browser.dialogs.watch(pageId);
    const loadedAt = open ? 0 : await this.browser.evaluateQuietly(pageId, "performance.timeOrigin").catch(() => 0);
    return { pageId, standsSince: Number(loadedAt) };
  }

  private async find({ pageId, index }: BrowserParams<"browser_close_tab">): Promise<PageInfo | undefined> {
    const pages = await this.list();
    if (!pageId && index !== undefined) return pages[index];
    return pages.find((page) => (pageId ? page.pageId === pageId : page.active));
  }

  /** A tab that came to the front while the person is in another would catch what they type there. */
  private async open(isBehind: boolean): Promise<string> {
    const pageId = await this.browser.createPage("about:blank", { background: isBehind });
    if (!isBehind) this.livePages.activePageRegistry.set(this.storeKey, pageId);
    // A page may greet by a message.
    await this.browser.dialogs.watch(pageId);
    this.onOpened(pageId);
    return pageId;
  }

  private get chosenPageId(): string | undefined {
    return this.livePages.activePageRegistry.get(this.storeKey);
  }

  private get worksInFront(): boolean {
    return !this.target.pageId || !this.chosenPageId || this.target.pageId === this.chosenPageId;
  }
}
