import {
  BROWSER_TOOLS,
  type BrowserCallName,
  type BrowserParams,
  type BrowserResult,
  ChosenTab,
  checked,
} from "@korvane/protocol";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { Wording } from "../../ground/model/wording.ts";
import type { AskBrowser } from "./BrowserLine.ts";

interface Place {
  /** Going on after an approval is part of the same turn. */
  logicalTurnId: string;
  /** Of the latest run there. */
  signal?: AbortSignal;
  /** The session's own tabs, from its first call in this browser on: mostly one. */
  ownIds: string[];
  /** Where it works: in the last of its own, unless it has gone to another in this turn. */
  pageId?: string;
  /** Behind the places in the last list that the session saw. Tabs come and go, and a place is soon another tab's. */
  listedIds: string[];
}

export type AskInTab = <Name extends BrowserCallName>(
  tool: Name,
  params: BrowserParams<Name>,
  pageId?: string,
) => Promise<BrowserResult<Name>>;

const TOOLS_WITHOUT_PAGE: string[] = [
  BROWSER_TOOLS.TABS,
  BROWSER_TOOLS.NEW_TAB,
  BROWSER_TOOLS.SWITCH_TAB,
  BROWSER_TOOLS.CLOSE_TAB,
  BROWSER_TOOLS.GET_DOWNLOADS,
];
const MORE_PARAMS: { [Name in BrowserCallName]?: Partial<BrowserParams<Name>> } = {
  [BROWSER_TOOLS.NEW_TAB]: { isBehind: true },
  [BROWSER_TOOLS.SWITCH_TAB]: { isBehind: true },
  // Somebody may have come to our tab, and written something there.
  [BROWSER_TOOLS.NAVIGATE]: { sparesTypedText: true },
};

/** What each changes for the session. What it returns takes the answer's place. */
const EFFECTS: {
  [Name in BrowserCallName]?: (
    answer: BrowserResult<Name>,
    place: Place,
    chosenId?: string,
  ) => BrowserResult<Name> | undefined;
} = {
  [BROWSER_TOOLS.NAVIGATE]: goOnIn,
  [BROWSER_TOOLS.NEW_TAB]: goOnIn,
  [BROWSER_TOOLS.SWITCH_TAB]({ pageId }, place) {
    place.pageId = pageId;
  },
  [BROWSER_TOOLS.TABS](tabs, place) {
    place.listedIds = tabs.map(({ pageId }) => pageId);
    return tabs.map((tab) => (tab.pageId === place.pageId ? { ...tab, isYours: true } : tab));
  },
  [BROWSER_TOOLS.CLOSE_TAB](_, place, chosenId) {
    place.ownIds = place.ownIds.filter((id) => id !== chosenId);
    if (chosenId === place.pageId) place.pageId = place.ownIds.at(-1);
  },
};

/**
 * The person and the sessions work in one browser. Each chat, and each scheduled task, has a tab of its own there, behind the
 * one in front, and keeps it for its later turns.
 */
export class SharedBrowser {
  #lastCall: Promise<unknown> = Promise.resolve();
  /** By scheduled task, else by session. */
  readonly #places = new Map<string, Place>();
  /** By session id: the turn that worked here when the browser closed, and how many calls it had made when told. */
  readonly #closings = new Map<string, { turn: string; callsMade?: number }>();

  constructor(private readonly closeTab: (pageId: string) => void) {}

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    // The failure is its own caller's, not that of the next in line.
    this.#lastCall = result.catch(() => {});
    return result;
  }

  /** Whether this turn works here already. */
  hasSeen(run: ToolRun): boolean {
    const place = this.#places.get(ownerOf(run));
    return place?.logicalTurnId === run.turn.logicalTurnId && place.pageId !== undefined;
  }

  /** Only in the call's turn. */
  askFor(run: ToolRun, ask: AskInTab): AskBrowser {
    return async (tool, params) => {
      const place = await this.#placeOf(run, ask);
      // What the person has in front is never led elsewhere.
      if (tool === BROWSER_TOOLS.NAVIGATE) place.pageId = place.ownIds.at(-1);
      if (!place.pageId && !TOOLS_WITHOUT_PAGE.includes(tool)) {
        // Otherwise a look would find nothing there, and the session may mean what the person sees.
        const isLikeInFront = tool !== BROWSER_TOOLS.NAVIGATE;
        const opened = await ask(BROWSER_TOOLS.NEW_TAB, { isBehind: true, isLikeInFront });
        goOnIn(checked(ChosenTab, opened), place);
      }
      const chosenId = listedId(place, params, run.say);
      const answer = await ask(tool, { ...params, ...chosenId, ...MORE_PARAMS[tool] }, place.pageId);
      return EFFECTS[tool]?.(answer, place, chosenId?.pageId) ?? answer;
    };
  }

  async #placeOf(run: ToolRun, ask: AskInTab): Promise<Place> {
    const { logicalTurnId } = run.turn;
    const place: Place = this.#places.get(ownerOf(run)) ?? { logicalTurnId, ownIds: [], listedIds: [] };
    this.#places.set(ownerOf(run), place);
    if (place.signal !== run.signal) run.signal.addEventListener("abort", () => this.#endChild(run), { once: true });
    place.signal = run.signal;
    if (place.logicalTurnId === logicalTurnId) return place;
    // The person may have closed some.
    const open = place.ownIds.length > 0 ? await ask(BROWSER_TOOLS.TABS, {}) : [];
    const ownIds = place.ownIds.filter((id) => open.some(({ pageId }) => pageId === id));
    return Object.assign(place, { logicalTurnId, ownIds, pageId: ownIds.at(-1) });
  }

  /** Nobody goes on where a sub-agent has worked, unless that waits for the user. */
  #endChild(run: ToolRun): void {
    const place = this.#places.get(ownerOf(run));
    if (!run.parent || !place || run.services.store.turns.latestOf(run.turn.sessionId)?.status === "waiting") return;
    this.#places.delete(ownerOf(run));
    place.ownIds.forEach(this.closeTab);
  }

  /** They have gone with their browser. */
  forgetTabs(): void {
    for (const [owner, { logicalTurnId }] of this.#places) this.#closings.set(owner, { turn: logicalTurnId });
    this.#places.clear();
  }

  /** Somebody has opened it again. */
  forgetClosing(): void {
    this.#closings.clear();
  }

  /**
   * Refuses until the model has heard it and calls again: any call opens the browser anew, and the person may have closed
   * it on purpose.
   */
  tellIfClosed(run: ToolRun): void {
    const { turn, transcript, say } = run;
    const closing = this.#closings.get(ownerOf(run));
    const callsMade = transcript.partsOf("tool-call").length;
    const isUnheard = closing?.turn === turn.logicalTurnId && callsMade === (closing.callsMade ?? callsMade);
    if (!isUnheard) return void this.#closings.delete(ownerOf(run));
    closing.callsMade = callsMade;
    throw new Error(say("browser.wasClosed"));
  }
}

function goOnIn(opened: BrowserResult<"browser_navigate">, place: Place): undefined {
  if (!opened || !("pageId" in opened)) return;
  place.pageId = opened.pageId;
  place.ownIds.push(opened.pageId);
}

function listedId({ listedIds }: Place, params: object, say: Wording): BrowserParams<"browser_close_tab"> | undefined {
  const { index }: BrowserParams<"browser_close_tab"> = params;
  if (index === undefined) return undefined;
  const pageId = listedIds[index];
  if (!pageId) throw new Error(say("browser.tabNotListed", { index }));
  return { pageId };
}

const ownerOf = ({ turn }: ToolRun) => turn.taskId ?? turn.sessionId;
