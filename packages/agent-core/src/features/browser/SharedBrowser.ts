import {
  BROWSER_TOOLS,
  type BrowserCallName,
  type BrowserParams,
  type BrowserResult,
  ChosenTab,
  checked,
} from "@korvane/protocol";
import { partition, pull } from "es-toolkit";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { localTimeOf } from "../../ground/localTime.ts";
import type { Wording } from "../../ground/model/wording.ts";
import { isAtWork } from "../../ground/store/Turn.ts";
import type { AskBrowser } from "./BrowserLine.ts";

/** Where one answer works. Going on after an approval is part of it. */
interface Place {
  sessionId: string;
  isOfTask: boolean;
  /** Of the latest run there. */
  signal?: AbortSignal;
  /** The tabs that it has opened: mostly one. */
  ownIds: string[];
  /** Where it works: in the last of its own, unless it has gone to another. */
  pageId?: string;
  /** When that was loaded, if somebody has worked there since. The session hears it once. */
  standsSince?: number;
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
 * The person and the sessions work in one browser. Each answer has a tab of its own there, behind the one in front, and begins
 * where its chat has left off, as the shop is now.
 */
export class SharedBrowser {
  #lastCall: Promise<unknown> = Promise.resolve();
  /** By logical turn, in the order in which they began. */
  readonly #places = new Map<string, Place>();
  /** Those that worked here when the browser closed, and how many calls each had made when told. */
  readonly #closings = new Map<string, number | undefined>();

  /** `closeTab` fails where the person has been in a tab of that work, or something is filled in that hasn't been sent. */
  constructor(private readonly closeTab: (pageId: string, ofWork: string[]) => Promise<unknown>) {}

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    // The failure is its own caller's, not that of the next in line.
    this.#lastCall = result.catch(() => {});
    return result;
  }

  /** Whether this turn works here already. */
  hasSeen(run: ToolRun): boolean {
    return this.#places.get(run.turn.logicalTurnId)?.pageId !== undefined;
  }

  /** Only in the call's turn. `lastUrl` is where the chat has last been in this browser. */
  askFor(run: ToolRun, ask: AskInTab, lastUrl: () => string | undefined): AskBrowser {
    return async (tool, params) => {
      const place = this.#placeOf(run);
      // What the person has in front is never led elsewhere, nor what stands as it was left.
      if (tool === BROWSER_TOOLS.NAVIGATE)
        Object.assign(place, { pageId: place.ownIds.at(-1), standsSince: undefined });
      if (!place.pageId && !TOOLS_WITHOUT_PAGE.includes(tool)) {
        const goesOn = tool !== BROWSER_TOOLS.NAVIGATE;
        // Each run of a task begins like the first.
        const left = goesOn && !run.turn.taskId ? { leftId: this.#pageLeftBy(run), url: lastUrl() || undefined } : {};
        const begun = checked(ChosenTab, await ask(BROWSER_TOOLS.NEW_TAB, { isBehind: true, goesOn, ...left }));
        if (begun.pageId !== left.leftId) place.ownIds.push(begun.pageId);
        Object.assign(place, begun);
        this.#tidyUp(run);
      }
      const chosenId = listedId(place, params, run.say);
      const answer = await ask(tool, { ...params, ...chosenId, ...MORE_PARAMS[tool] }, place.pageId);
      return EFFECTS[tool]?.(answer, place, chosenId?.pageId) ?? answer;
    };
  }

  /** What the session hears beside its first look at a page that wasn't loaded anew. */
  noteFor({ turn, say }: ToolRun): { note: string } | undefined {
    const place = this.#places.get(turn.logicalTurnId);
    if (!place?.standsSince) return undefined;
    const time = localTimeOf(place.standsSince);
    place.standsSince = undefined;
    return { note: say("browser.standsSince", { time }) };
  }

  #placeOf(run: ToolRun): Place {
    const { logicalTurnId, sessionId, taskId } = run.turn;
    const isOfTask = taskId !== null;
    const place: Place = this.#places.get(logicalTurnId) ?? { sessionId, isOfTask, ownIds: [], listedIds: [] };
    this.#places.set(logicalTurnId, place);
    if (place.signal !== run.signal) run.signal.addEventListener("abort", () => this.#endChild(run), { once: true });
    place.signal = run.signal;
    return place;
  }

  #pageLeftBy({ turn: { sessionId } }: ToolRun): string | undefined {
    const places = [...this.#places.values()];
    const { pageId = "" } = places.findLast((it) => it.sessionId === sessionId && it.pageId) ?? {};
    // In one of the person's it has worked only for that answer.
    return places.some(({ ownIds }) => ownIds.includes(pageId)) ? pageId : undefined;
  }

  /**
   * The tabs of finished work go, but for those of the latest, and any in which another goes on. A task that runs all night
   * leaves what a chat has prepared for the morning.
   */
  #tidyUp({ services: { store } }: ToolRun): void {
    const finished = [...this.#places].filter(([id, { sessionId, pageId }]) => {
      const latest = store.turns.latestOf(sessionId);
      return pageId && !(latest?.logicalTurnId === id && isAtWork(latest));
    });
    const over = new Map(partition(finished, ([, place]) => place.isOfTask).flatMap((works) => works.slice(0, -1)));
    const inUse = [...this.#places].map(([id, { pageId }]) => !over.has(id) && pageId);
    for (const [id, place] of over) {
      if (place.ownIds.length === 0) this.#places.delete(id);
      for (const tab of place.ownIds.filter((it) => !inUse.includes(it))) {
        this.closeTab(tab, place.ownIds).then(
          () => pull(place.ownIds, [tab]),
          () => {},
        );
      }
    }
  }

  /** Nobody goes on where a sub-agent has worked, unless that waits for the user. */
  #endChild({ parent, turn, services }: ToolRun): void {
    const place = this.#places.get(turn.logicalTurnId);
    if (!parent || !place || services.store.turns.latestOf(turn.sessionId)?.status === "waiting") return;
    this.#places.delete(turn.logicalTurnId);
    for (const id of place.ownIds) this.closeTab(id, place.ownIds).catch(() => {});
  }

  /** They have gone with their browser. */
  forgetTabs(): void {
    for (const turn of this.#places.keys()) this.#closings.set(turn, undefined);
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
    if (!this.#closings.has(turn.logicalTurnId)) return;
    const callsMade = transcript.partsOf("tool-call").length;
    const toldAt = this.#closings.get(turn.logicalTurnId) ?? callsMade;
    if (toldAt !== callsMade) return void this.#closings.delete(turn.logicalTurnId);
    this.#closings.set(turn.logicalTurnId, callsMade);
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
