import { type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import type { HistoryEntry } from "../devtools/NativeCdpBrowser.ts";
import type { DocumentWay } from "../devtools/pages/handling/PageRequests.ts";

/**
 * What has been done in a page since it came by its address: nobody has done more than look, or pressed something, or
 * something is filled in (typed, ticked or chosen). That came last ("filling"), or a press did since, or the shop has answered
 * with an address ("sent"), which shows it all again.
 */
export type PageUse = "looked" | "pressed" | "filling" | "filled" | "sent";
/** What the agent does there, and how the next page comes. */
export type PageStep = "press" | "fill" | DocumentWay;

interface PageNote {
  use: PageUse;
  /** The chat that has last worked there. */
  chat?: string;
  /** Where that has left off, once what it did there has come. */
  left?: Promise<HistoryEntry | undefined>;
  /** The first press that would lead away from there is refused: what is filled in is of an earlier message, or the person's. */
  isSpared?: boolean;
}

/** It would be lost with the page. */
export const isAtStake = (use: PageUse) => use === "filling" || use === "filled";

/** One for each page that the agent has worked in. It outlasts the tab, so that the chat hears what has gone with that. */
export class PageNotes {
  private readonly byPage = new Map<string, PageNote>();

  of(pageId: string): PageNote {
    const note = this.byPage.get(pageId) ?? { use: "looked" };
    this.byPage.set(pageId, note);
    return note;
  }

  add(pageId: string, step: PageStep): void {
    const note = this.of(pageId);
    const isFilledIn = this.isFilledIn(pageId);
    const uses: Record<PageStep, PageUse> = {
      press: isFilledIn ? "filled" : "pressed",
      fill: "filling",
      address: "looked",
      form: note.use,
      redirect: isFilledIn ? "sent" : "looked",
    };
    note.use = uses[step];
  }

  isFilledIn(pageId: string): boolean {
    const { use } = this.of(pageId);
    return isAtStake(use) || use === "sent";
  }

  leave(pageId: string, caller: RuntimeTarget, left: PageNote["left"]): void {
    const note = Object.assign(this.of(pageId), { chat: chatOf(caller), left });
    // The latest comes last.
    this.byPage.delete(pageId);
    this.byPage.set(pageId, note);
  }

  leftBy(caller: RuntimeTarget): [pageId: string, note: PageNote][] {
    return [...this.byPage].filter(([, { chat }]) => chat === chatOf(caller));
  }

  forget(pageId: string): void {
    this.byPage.delete(pageId);
  }
}

const chatOf = (caller: RuntimeTarget) => `${runtimeStoreKey(caller)} ${caller.sessionId}`;
