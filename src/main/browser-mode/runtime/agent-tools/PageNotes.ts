import { type RuntimeTarget, runtimeStoreKey, type SeenThing } from "@korvane/protocol";
import type { HistoryEntry, NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { DocumentWay } from "../devtools/pages/handling/PageRequests.ts";
import { refuse } from "./BrowserToolError.ts";

/**
 * What the agent has done in a page since that was opened by its address. What is filled in would be lost with the page, and a
 * later press may have saved it, or not. A tick or a choice belongs to what is filled in beside it. Alone it mostly filters a
 * list, and counts as a press.
 */
type PageUse = "looked" | "pressed" | "filled in" | "filled in, then pressed";
/** An act of the agent, or the way in which the next page has come. */
export type PageStep = "press" | "choose" | "fill" | "send" | DocumentWay;

/** It outlasts the tab, so that the chat can hear what has gone with that. */
export interface PageNote {
  use: PageUse;
  /** The chat that has last worked there. */
  chat?: string;
  /** The page at which that chat has left off. It is known once the page has fetched what the agent's last act asked for. */
  left?: Promise<HistoryEntry | undefined>;
  /**
   * What becomes of a press that would lead to another page, where something is filled in from before, or by the person. The
   * agent hears of that once, and may then press again. After that, only what is filled in anew counts: some shops are one
   * page for all that they show.
   */
  pressAway?: "will be refused" | "was refused" | "was allowed";
}

export const isFilledIn = ({ use }: PageNote) => use === "filled in" || use === "filled in, then pressed";

function change(note: PageNote, step: PageStep): void {
  const after: Record<PageStep, PageUse> = {
    press: isFilledIn(note) ? "filled in, then pressed" : "pressed",
    choose: isFilledIn(note) ? "filled in" : "pressed",
    fill: "filled in",
    send: "filled in, then pressed",
    address: "looked",
    form: note.use,
  };
  note.use = after[step];
  if (step === "address" || (step === "fill" && note.pressAway !== "will be refused")) note.pressAway = undefined;
}

/** One for each page that the agent works in, as the caller's chat finds them. */
export class PageNotes {
  private readonly chat: string;

  constructor(
    private readonly browser: NativeCdpBrowser,
    private readonly byPage: Map<string, PageNote>,
    private readonly hadInFront: Set<string>,
    caller: RuntimeTarget,
  ) {
    this.chat = `${runtimeStoreKey(caller)} ${caller.sessionId}`;
  }

  /** Gives the page's note, brought up to date with the next page, if an act of the agent has led there since. */
  update(pageId: string): PageNote {
    const note = this.byPage.get(pageId) ?? { use: "looked" };
    this.byPage.set(pageId, note);
    const { ways } = this.browser.requests;
    const way = ways.get(pageId);
    if (way) change(note, way);
    ways.delete(pageId);
    return note;
  }

  add(pageId: string, step: PageStep): void {
    change(this.update(pageId), step);
  }

  /** For after each call of the chat: it leaves off at the page to which that has led, and the page's note becomes the last. */
  leave(pageId: string): void {
    const { left: before, ...note } = this.update(pageId);
    const look = () => {
      this.update(pageId);
      return this.browser.shownEntry(pageId);
    };
    const settled = this.browser.requests.settled(pageId);
    this.byPage.delete(pageId);
    this.byPage.set(pageId, { ...note, chat: this.chat, left: settled.then(look).catch(() => before) });
  }

  /** The pages in which the chat has worked. The latest comes last. */
  ofChat(): [pageId: string, note: PageNote][] {
    return [...this.byPage].filter(([, { chat }]) => chat === this.chat);
  }

  /**
   * What the tab shows, unless the person has gone on from the page that the chat has left. A page may also change its
   * address by itself, as one that saves a draft.
   */
  async shownAsLeft(pageId: string, note?: PageNote): Promise<HistoryEntry | undefined> {
    const left = await note?.left;
    const shown = left && (await this.browser.shownEntry(pageId).catch(() => undefined));
    if (!shown || !this.hadInFront.has(pageId) || shown.id === left.id) return shown;
    // The text of a filter stands there, too, whichever message is opened beside it.
    const isSame = note?.use === "filled in" && (await this.browser.holdsAgentsTexts(pageId));
    return isSame ? shown : undefined;
  }

  /**
   * Names the chat's other tabs in which something is filled in. One that has closed, or in which the person has gone on, is
   * named a last time.
   */
  async tellWork(besides: string): Promise<string> {
    const works = this.ofChat().filter(([pageId, note]) => pageId !== besides && isFilledIn(note));
    const told = works.map(async ([id, note]) => {
      const shown = await this.shownAsLeft(id, note);
      if (!shown) this.byPage.delete(id);
      const { title, url } = shown ?? (await note.left) ?? {};
      const isNow = (entry?: HistoryEntry) => `, now at ${entry?.url}`;
      const since = shown ? "" : await this.browser.shownEntry(id).then(isNow, () => ", closed by now");
      return `${title} (${url}${since})`;
    });
    return (await Promise.all(told)).join(", ");
  }

  /** For when a chat comes to a page that stands there from before: what the agent or the person has filled in is to stay. */
  async protect(pageId: string): Promise<PageNote> {
    const note = this.update(pageId);
    // A page that waits for an answer can't tell.
    const { open } = await this.browser.dialogs.watch(pageId);
    const isAgents = isFilledIn(note) && note.pressAway !== "was allowed";
    if (isAgents || open !== undefined || (await this.browser.mayHoldTypedText(pageId))) {
      note.pressAway = "will be refused";
    }
    return note;
  }

  /** Fails for the first press that would lead away from what is filled in. The person may have come while the agent works. */
  async requireStay(pageId: string, { shows, url = "another page" }: SeenThing): Promise<void> {
    if (!shows || shows === "part") return;
    const note = this.update(pageId);
    if (this.hadInFront.has(pageId) && (await this.browser.mayHoldTypedText(pageId))) {
      note.pressAway ??= "will be refused";
    }
    if (!note.pressAway) return;
    const isRefused = note.pressAway === "will be refused";
    note.pressAway = isRefused ? "was refused" : "was allowed";
    if (!isRefused) return;
    const ways =
      "press again if it is a part of that, or done with; else open it by its address, which takes another tab";
    refuse(`nothing was pressed: it leads to ${url}, and something is filled in here; ${ways}`);
  }
}
