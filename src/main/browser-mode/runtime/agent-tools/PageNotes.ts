import { type RuntimeTarget, runtimeStoreKey, type SeenThing } from "@korvane/protocol";
import type { HistoryEntry, NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { DocumentWay } from "../devtools/pages/handling/PageRequests.ts";
import { pageAddressOf } from "../devtools/pages/reading/pageScriptTerms.ts";
import { refuse } from "./BrowserToolError.ts";

/**
 * What the agent has done in a page since that came by its address: it has only looked, or pressed something, or filled
 * something in. That came last ("filling"), or it has pressed something since ("filled"). A tick or a choice belongs to what is
 * typed there. Alone it mostly filters a list.
 */
type PageUse = "looked" | "pressed" | "filling" | "filled";
/** What the agent does there, beyond looking, or how the next page has come. */
export type PageStep = "press" | "choose" | "fill" | "send" | DocumentWay;

/** It outlasts the tab, so that the chat can hear what has gone with that. */
export interface PageNote {
  use: PageUse;
  /** That has last worked there. */
  chat?: string;
  /** Where it has left off, once what it did has come. */
  left?: Promise<HistoryEntry | undefined>;
  /**
   * Something is filled in from before, or by the person: the first press that would lead away is refused. That is once for
   * what the agent fills in, since a shop may be one page for all that it shows. Whoever hears it and goes elsewhere has
   * allowed nothing.
   */
  leaving?: "refused" | "told" | "allowed";
}

/** It would be lost with the page. */
export const isAtStake = ({ use }: PageNote) => use === "filling" || use === "filled";

function change(note: PageNote, step: PageStep): void {
  const after: Record<PageStep, PageUse> = {
    press: isAtStake(note) ? "filled" : "pressed",
    choose: isAtStake(note) ? "filling" : "pressed",
    fill: "filling",
    send: "filled",
    address: "looked",
    form: note.use,
  };
  note.use = after[step];
  if (step === "address" || (step === "fill" && note.leaving !== "refused")) note.leaving = undefined;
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

  of(pageId: string): PageNote {
    const note = this.byPage.get(pageId) ?? { use: "looked" };
    this.byPage.set(pageId, note);
    const { ways } = this.browser.requests;
    const way = ways.get(pageId);
    if (way) change(note, way);
    ways.delete(pageId);
    return note;
  }

  add(pageId: string, step: PageStep): void {
    change(this.of(pageId), step);
  }

  /** The chat leaves off at the page to which its call has led. */
  leave(pageId: string): void {
    const { left: before, ...note } = this.of(pageId);
    const look = () => {
      this.of(pageId);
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
   * What the tab shows, if that is the page that the agent has left. Only where the person has been, somebody else can have gone
   * on. A page may do so by itself.
   */
  async shownAsLeft(pageId: string, note?: PageNote): Promise<HistoryEntry | undefined> {
    const left = await note?.left;
    const shown = left && (await this.browser.shownEntry(pageId).catch(() => undefined));
    const isSame = shown?.id === left?.id || pageAddressOf(shown?.url ?? "") === pageAddressOf(left?.url ?? "");
    return isSame || !this.hadInFront.has(pageId) ? shown : undefined;
  }

  /** Where the chat has filled something in. Of what has gone, or where the person has gone on, it hears once. */
  async tellWork(besides: string): Promise<string> {
    const works = this.ofChat().filter(([pageId, note]) => pageId !== besides && isAtStake(note));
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

  /** For when the chat comes to what stands there from before. What the person has typed counts as well. */
  async spare(pageId: string): Promise<PageNote> {
    const note = this.of(pageId);
    // A page that waits for an answer can't tell.
    const { open } = await this.browser.dialogs.watch(pageId);
    const isAgents = isAtStake(note) && note.leaving !== "allowed";
    if (isAgents || open !== undefined || (await this.browser.mayHoldTypedText(pageId))) note.leaving = "refused";
    return note;
  }

  /** Fails once where a press would lead away from what is filled in. The person may have come while the agent works. */
  async requireStay(pageId: string, { shows, url = "another page" }: SeenThing): Promise<void> {
    if (!shows || shows === "part") return;
    const note = this.of(pageId);
    if (this.hadInFront.has(pageId) && (await this.browser.mayHoldTypedText(pageId))) note.leaving ??= "refused";
    const isRefused = note.leaving === "refused";
    if (note.leaving) note.leaving = isRefused ? "told" : "allowed";
    if (!isRefused) return;
    const ways =
      "press again if it is a part of that, or done with; else open it by its address, which takes another tab";
    refuse(`nothing was pressed: it leads to ${url}, and something is filled in here; ${ways}`);
  }
}
