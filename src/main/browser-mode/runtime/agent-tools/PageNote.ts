import type { HistoryEntry } from "../devtools/NativeCdpBrowser.ts";
import type { DocumentWay } from "../devtools/pages/handling/PageRequests.ts";

/**
 * What the agent has done in a page since that came by its address: it has only looked, or pressed something, or filled
 * something in (typed, ticked or chosen). That came last ("filling"), or it has pressed something since ("filled"), or the
 * shop has answered with an address, which shows it all again ("sent").
 */
type PageUse = "looked" | "pressed" | "filling" | "filled" | "sent";

/** It outlasts the tab, so that the chat can hear what has gone with that. */
export interface PageNote {
  use: PageUse;
  /** That has last worked there. */
  chat?: string;
  /** Where it has left off, once what it did has come. */
  left?: Promise<HistoryEntry | undefined>;
  /** Something is filled in from before, or by the person. The first press that would lead away is refused. */
  isSpared?: boolean;
}

/** It would be lost with the page. */
export const isAtStake = ({ use }: PageNote) => use === "filling" || use === "filled";

export const isFilledIn = (note: PageNote | undefined) =>
  note !== undefined && (isAtStake(note) || note.use === "sent");

/** What the agent does there, and how the next page comes. */
export type PageStep = "press" | "fill" | DocumentWay;

export function noteStep(note: PageNote, step: PageStep): void {
  if (step === "fill") note.use = "filling";
  else if (step === "press") note.use = isFilledIn(note) ? "filled" : "pressed";
  else if (step !== "form") {
    note.use = step === "redirect" && isFilledIn(note) ? "sent" : "looked";
    note.isSpared = false;
  }
}
