import { BROWSER_TOOLS, type BrowserToolName, check, checked, isPlainObject, openRecord, z } from "@korvane/protocol";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { Wording } from "../../ground/model/wording.ts";
import type { AskBrowser } from "./BrowserLine.ts";

export const BrowserTabs = z.array(
  openRecord({
    pageId: z.string(),
    index: z.number(),
    url: z.string(),
    title: z.string(),
    active: z.boolean(),
    /** Opened for a session, which has only read there. The person hasn't been there. */
    isUnused: z.boolean().optional(),
    /** It shows why its address couldn't be opened. */
    isUnreached: z.boolean().optional(),
  }),
);
const ChosenTab = openRecord({ pageId: z.string() });

/** The tab in which a session works, from the first browser call of a turn to the turn's end. */
interface OwnTab {
  sessionId: string;
  /** Going on after an approval is part of the same turn. */
  logicalTurnId: string;
  /** Aborts when the run that used the tab last is over. */
  signal: AbortSignal;
  pageId: string;
  /** Opened for a session, so that another may use it afterwards. The others are the user's. */
  isOurs: boolean;
  /** Behind the places in the last list that the session saw. Tabs come and go, and a place is soon another tab's. */
  listedIds: string[];
}

/**
 * Sessions and the person work in one browser, each in a tab of their own. A turn begins in the tab that the person has
 * in front, and stays there wherever the person goes, unless it chooses another.
 */
export class SharedBrowser {
  #lastCall: Promise<unknown> = Promise.resolve();
  /** By session id. */
  readonly #tabs = new Map<string, OwnTab>();
  /** By session id: the turn that worked here when the browser closed, and how many calls it had made when told. */
  readonly #closings = new Map<string, { turn: string; callsMade?: number }>();

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    // The failure is its own caller's, not that of the next in line.
    this.#lastCall = result.catch(() => {});
    return result;
  }

  /** The tab in which this turn works already. */
  tabOf({ turn: { sessionId, logicalTurnId }, signal }: ToolRun): OwnTab | undefined {
    const tab = this.#tabs.get(sessionId);
    return tab?.logicalTurnId === logicalTurnId ? Object.assign(tab, { signal }) : undefined;
  }

  /** Only in the call's turn. */
  async enterTab(run: ToolRun, ask: AskBrowser): Promise<OwnTab> {
    const entered = this.tabOf(run);
    if (entered) return entered;
    const { sessionId, logicalTurnId } = run.turn;
    const open = checked(BrowserTabs, await ask(BROWSER_TOOLS.TABS));
    const others = [...this.#tabs.values()].filter((tab) => tab.sessionId !== sessionId);
    const taken = others.filter((tab) => isAtWork(tab, run)).map(({ pageId }) => pageId);
    const earlier = this.#tabs.get(sessionId);
    const left = others.filter(({ isOurs }) => isOurs).map(({ pageId }) => pageId);
    const inFront = open.find(({ active }) => active)?.pageId;
    const pageId = [inFront, earlier?.pageId, ...left].find(
      (id) => id && !taken.includes(id) && open.some((tab) => tab.pageId === id),
    );
    // Beside what somebody is writing, each run may have opened the same address anew. The latest stays for them to see,
    // and one that couldn't be reached replaces no page.
    const unused = open.filter((tab) => tab.isUnused && ![...taken, pageId].includes(tab.pageId));
    const repeated = unused.filter(({ url, isUnreached }, place) =>
      unused.some((tab, later) => later > place && tab.url === url && (isUnreached || !tab.isUnreached)),
    );
    for (const tab of repeated)
      await ask(BROWSER_TOOLS.CLOSE_TAB, { pageId: tab.pageId, ifUnused: true }).catch(() => {});
    const isOurs = !pageId || [earlier, ...others].some((tab) => tab?.isOurs && tab.pageId === pageId);
    const tab = {
      sessionId,
      logicalTurnId,
      signal: run.signal,
      pageId: pageId ?? checked(ChosenTab, await ask(BROWSER_TOOLS.NEW_TAB, { isBehind: true })).pageId,
      isOurs,
      listedIds: earlier?.listedIds ?? [],
    };
    this.#tabs.set(sessionId, tab);
    return tab;
  }

  /** They have gone with their browser. */
  forgetTabs(): void {
    for (const { sessionId, logicalTurnId } of this.#tabs.values())
      this.#closings.set(sessionId, { turn: logicalTurnId });
    this.#tabs.clear();
  }

  /** Somebody has opened it again. */
  forgetClosing(): void {
    this.#closings.clear();
  }

  /**
   * Refuses until the model has heard it and calls again: any call opens the browser anew, and the person may have closed
   * it on purpose.
   */
  tellIfClosed({ turn: { sessionId, logicalTurnId }, transcript, say }: ToolRun): void {
    const closing = this.#closings.get(sessionId);
    const callsMade = transcript.partsOf("tool-call").length;
    const isUnheard = closing?.turn === logicalTurnId && callsMade === (closing.callsMade ?? callsMade);
    if (!isUnheard) return void this.#closings.delete(sessionId);
    closing.callsMade = callsMade;
    throw new Error(say("browser.wasClosed"));
  }
}

const CHOOSING_TOOLS: string[] = [BROWSER_TOOLS.NAVIGATE, BROWSER_TOOLS.NEW_TAB, BROWSER_TOOLS.SWITCH_TAB];

type AskInTab = (tool: BrowserToolName, params: object, pageId: string) => Promise<unknown>;

/** Asks in the tab, and goes along when the session changes to another. */
export function askIn(tab: OwnTab, ask: AskInTab, say: Wording): AskBrowser {
  return async (tool, params = {}) => {
    // An address opens beside what the user has begun to write, which would else be gone. They may do so in any tab.
    const sparing = tool === BROWSER_TOOLS.NAVIGATE && { sparesTypedText: true };
    const answer = await ask(tool, { ...withChosenId(tab, params, say), ...sparing }, tab.pageId);
    if (tool === BROWSER_TOOLS.TABS) tab.listedIds = checked(BrowserTabs, answer).map(({ pageId }) => pageId);
    if (CHOOSING_TOOLS.includes(tool)) {
      const chosen = check(ChosenTab, answer);
      if (chosen.ok) Object.assign(tab, { pageId: chosen.value.pageId, isOurs: tool !== BROWSER_TOOLS.SWITCH_TAB });
    }
    return answer;
  };
}

function withChosenId({ listedIds }: OwnTab, params: object, say: Wording): object {
  const index = isPlainObject(params) ? params.index : undefined;
  if (typeof index !== "number") return params;
  const pageId = listedIds[index];
  if (!pageId) throw new Error(say("browser.tabNotListed", { index }));
  return { ...params, pageId };
}

/** A turn that waits for the user goes on in its tab afterwards. */
function isAtWork({ sessionId, logicalTurnId, signal }: OwnTab, run: ToolRun): boolean {
  if (!signal.aborted) return true;
  const latest = run.store.turns.latestOf(sessionId);
  return latest?.status === "waiting" && latest.logicalTurnId === logicalTurnId;
}
