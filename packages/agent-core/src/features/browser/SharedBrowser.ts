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
  /** By page id, whose tab it is. Kept only once sessions have met. */
  readonly #users = new Map<string, TabUser>();

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    // The failure is its own caller's, not that of the next in line.
    this.#lastCall = result.catch(() => {});
    return result;
  }

  /** Only in the call's turn. */
  async enterOwnTab({ turn: { sessionId }, signal }: ToolRun, ask: AskBrowser): Promise<void> {
    const user = { sessionId, signal };
    const previous = this.#current;
    // Also between two calls of one session: the person may have chosen the tab of another meanwhile.
    const hasCompany = [previous, ...this.#users.values()].some((other) => isAtWorkBeside(other, sessionId));
    if (hasCompany || (this.#users.size > 0 && previous?.sessionId !== sessionId)) await this.#changeTab(user, ask);
    for (const [pageId, owner] of this.#users) if (owner.sessionId === sessionId) this.#users.set(pageId, user);
    this.#current = user;
  }

  async #changeTab(user: TabUser, ask: AskBrowser): Promise<void> {
    const previous = this.#current;
    const { tabs, current } = await listTabs(ask);
    if (current && previous && !isAtWorkBeside(this.#users.get(current.pageId), previous.sessionId)) {
      this.#assign(current.pageId, previous);
    }
    this.#current = undefined;
    for (const pageId of this.#users.keys()) {
      if (!tabs.some((tab) => tab.pageId === pageId)) this.#users.delete(pageId);
    }

    // Tabs that no session was in are the user's, and stay as they are.
    const tab =
      tabs.find(({ pageId }) => this.#users.get(pageId)?.sessionId === user.sessionId) ??
      tabs.find(({ pageId }) => this.#users.get(pageId)?.signal.aborted);
    if (!tab) await ask(BROWSER_TOOLS.NEW_TAB);
    else if (tab !== current) await ask(BROWSER_TOOLS.SWITCH_TAB, { index: tab.index });
    const entered = tab ?? (await listTabs(ask)).current;
    if (entered) this.#assign(entered.pageId, user);
  }

  #assign(pageId: string, user: TabUser): void {
    for (const [earlier, { sessionId }] of this.#users) if (sessionId === user.sessionId) this.#users.delete(earlier);
    this.#users.set(pageId, user);
  }
}

function isAtWorkBeside(other: TabUser | undefined, sessionId: string): boolean {
  return other !== undefined && other.sessionId !== sessionId && !other.signal.aborted;
}

async function listTabs(ask: AskBrowser) {
  const tabs = checked(BrowserTabs, await ask(BROWSER_TOOLS.TABS));
  return { tabs, current: tabs.find(({ active }) => active) ?? tabs[0] };
}
