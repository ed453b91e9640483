import { BROWSER_TOOLS, checked, openRecord } from "@korvane/protocol";
import * as z from "zod";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";

export const BrowserTabs = z.array(
  openRecord({ pageId: z.string(), index: z.number(), url: z.string(), title: z.string(), active: z.boolean() }),
);

interface TabUser {
  sessionId: string;
  /** Aborts when the run that used the tab is over. */
  signal: AbortSignal;
}

/**
 * A browser has one current tab, whoever asks. So tool calls take turns, and sessions that work at the same time are
 * each put back in a tab of their own. A session that has the browser to itself just goes on in the current tab.
 */
export class SharedBrowser {
  #lastCall: Promise<unknown> = Promise.resolve();
  #current: TabUser | undefined;
  /** By page id, who was in a tab when another session came. */
  readonly #left = new Map<string, TabUser>();

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    // The failure is its own caller's, not that of the next in line.
    this.#lastCall = result.catch(() => {});
    return result;
  }

  /** Only in the call's turn. */
  async enterOwnTab({ turn: { sessionId }, signal }: ToolRun, ask: AskBrowser): Promise<void> {
    const previous = this.#current;
    const isShared = this.#left.size > 0 || (previous && !previous.signal.aborted);
    if (isShared && previous?.sessionId !== sessionId) await this.#changeTab(sessionId, ask);
    this.#current = { sessionId, signal };
  }

  async #changeTab(sessionId: string, ask: AskBrowser): Promise<void> {
    const tabs = checked(BrowserTabs, await ask(BROWSER_TOOLS.TABS));
    const current = tabs.find(({ active }) => active) ?? tabs[0];
    if (current && this.#current) this.#left.set(current.pageId, this.#current);
    this.#current = undefined;
    for (const pageId of this.#left.keys()) {
      if (!tabs.some((tab) => tab.pageId === pageId)) this.#left.delete(pageId);
    }

    // Tabs that no session was in are the user's, and stay as they are.
    const tab =
      tabs.find(({ pageId }) => this.#left.get(pageId)?.sessionId === sessionId) ??
      tabs.find(({ pageId }) => this.#left.get(pageId)?.signal.aborted);
    if (!tab) return void (await ask(BROWSER_TOOLS.NEW_TAB));
    if (tab !== current) await ask(BROWSER_TOOLS.SWITCH_TAB, { index: tab.index });
    this.#left.delete(tab.pageId);
  }
}
