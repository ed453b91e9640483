import { BROWSER_TOOLS, ChosenTab, check, checked, PageInfo, z } from "@korvane/protocol";
import { difference, partition } from "es-toolkit";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { localTimeOf } from "../../ground/localTime.ts";
import { isAtWork, type Turn } from "../../ground/store/Turn.ts";
import type { AskBrowser } from "./BrowserLine.ts";

/** Where one answer works. Going on after an approval is part of it. */
interface Place {
  turn: Turn;
  /** Of the latest run there. */
  signal?: AbortSignal;
  /** The tabs that it has opened: mostly one. */
  ownIds: string[];
  /** The tabs in which it has filled something in, whosever they are. */
  filledIds: string[];
  /** Where it works: in the last of its own, unless it has gone to another. */
  pageId?: string;
  /** How it has begun there, until the session has heard that. */
  begun?: ChosenTab;
  /** Behind the places in the last list that the session saw. Tabs come and go, and a place is soon another tab's. */
  listedIds: string[];
}

export type AskIn = (pageId?: string) => AskBrowser;
/**
 * Fails where the person has been in a tab of that work, and for the newest tabs of that kind of work in which something is
 * filled in.
 */
export type CloseTab = (pageId: string, ofWork: string[], ofKind: string[]) => Promise<unknown>;

const TOOLS_WITHOUT_PAGE: string[] = [
  BROWSER_TOOLS.TABS,
  BROWSER_TOOLS.NEW_TAB,
  BROWSER_TOOLS.SWITCH_TAB,
  BROWSER_TOOLS.CLOSE_TAB,
  BROWSER_TOOLS.GET_DOWNLOADS,
];
const CHOOSING_TOOLS: string[] = [BROWSER_TOOLS.NAVIGATE, BROWSER_TOOLS.NEW_TAB, BROWSER_TOOLS.SWITCH_TAB];

/** Of one answer. */
const MOST_TABS = 10;

const isTasks = ({ turn }: Pick<Place, "turn">) => turn.taskId !== null;

/**
 * The person and the sessions work in one browser. Each answer has a tab of its own there, behind the one in front, and begins
 * where its chat has left off: as the shop is now, or as it was left where something would be lost.
 */
export class SharedBrowser {
  #lastCall: Promise<unknown> = Promise.resolve();
  /** By logical turn, in the order in which they began. */
  readonly #places = new Map<string, Place>();
  /** Those that worked here when the browser closed, and how many calls each had made when told. */
  readonly #closings = new Map<string, number | undefined>();

  constructor(private readonly closeTab: CloseTab) {}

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
  askFor(run: ToolRun, askIn: AskIn, lastUrl: () => string | undefined): AskBrowser {
    return async (tool, params) => {
      const place = this.#placeOf(run);
      // What the person has in front is never led elsewhere, nor what stands as it was left.
      if (tool === BROWSER_TOOLS.NAVIGATE) Object.assign(place, { pageId: place.ownIds.at(-1), begun: undefined });
      if (!place.pageId && !TOOLS_WITHOUT_PAGE.includes(tool)) {
        // Each run of a task begins like the first, and so does a sub-agent that helps it.
        const begins = tool === BROWSER_TOOLS.NAVIGATE ? "empty" : isTasks(run.parent ?? run) ? "atStart" : "whereLeft";
        const url = begins === "whereLeft" ? lastUrl() : undefined;
        const begun = checked(ChosenTab, await askIn()(BROWSER_TOOLS.NEW_TAB, { isBehind: true, begins, url }));
        if (begun.standsSince === undefined) place.ownIds.push(begun.pageId);
        Object.assign(place, { pageId: begun.pageId, begun });
        this.#tidyUp(run);
      }
      const index = "index" in params ? params.index : undefined;
      const pageId = index === undefined ? undefined : place.listedIds[index];
      if (index !== undefined && !pageId) throw new Error(run.say("browser.tabNotListed", { index }));
      if (tool === BROWSER_TOOLS.TYPE && place.pageId) place.filledIds.push(place.pageId);
      const answer = await askIn(place.pageId)(tool, { ...params, ...(pageId && { pageId }) });
      if (tool === BROWSER_TOOLS.TABS) place.listedIds = checked(z.array(PageInfo), answer).map(({ pageId }) => pageId);
      if (tool === BROWSER_TOOLS.CLOSE_TAB) {
        place.ownIds = place.ownIds.filter((id) => id !== pageId);
        if (pageId === place.pageId) place.pageId = place.ownIds.at(-1);
      }
      const chosen = check(ChosenTab, answer);
      if (!CHOOSING_TOOLS.includes(tool) || !chosen.ok) return answer;
      place.pageId = chosen.value.pageId;
      if (tool !== BROWSER_TOOLS.SWITCH_TAB) place.ownIds.push(place.pageId);
      else if (!place.ownIds.includes(place.pageId)) place.begun = chosen.value;
      // Whoever fills in page after page gets a new tab for each.
      for (const id of place.ownIds.splice(0, place.ownIds.length - MOST_TABS))
        this.closeTab(id, [id], []).catch(() => {});
      return answer;
    };
  }

  /** What the session hears beside its first look: since when the page stands, and where else it has filled something in. */
  noteFor({ turn, say }: ToolRun): { note: string } | undefined {
    const place = this.#places.get(turn.logicalTurnId);
    const { standsSince, earlier } = place?.begun ?? {};
    if (place) place.begun = undefined;
    const since = standsSince ? say("browser.standsSince", { time: localTimeOf(standsSince) }) : "";
    const note = `${since} ${earlier ? say("browser.earlierWork", { tabs: earlier }) : ""}`.trim();
    return note ? { note } : undefined;
  }

  filledInBy({ logicalTurnId }: Turn): string[] {
    return this.#places.get(logicalTurnId)?.filledIds ?? [];
  }

  #placeOf(run: ToolRun): Place {
    const { turn } = run;
    const place: Place = this.#places.get(turn.logicalTurnId) ?? { turn, ownIds: [], filledIds: [], listedIds: [] };
    this.#places.set(turn.logicalTurnId, place);
    if (place.signal !== run.signal) run.signal.addEventListener("abort", () => this.#endChild(run), { once: true });
    place.signal = run.signal;
    return place;
  }

  /**
   * The tabs of finished work go, but for the latest, and that in which another goes on. A task that runs all night leaves
   * what a chat has prepared for the morning.
   */
  #tidyUp({ services: { store } }: ToolRun): void {
    const places = [...this.#places.values()];
    const finished = places.filter(({ turn, pageId }) => {
      const latest = store.turns.latestOf(turn.sessionId);
      return pageId && !(latest?.logicalTurnId === turn.logicalTurnId && isAtWork(latest));
    });
    const over = partition(finished, isTasks).flatMap((works) => works.slice(0, -1));
    const inUse = difference(places, over).map(({ pageId }) => pageId);
    for (const place of over) if (!place.ownIds.some((id) => inUse.includes(id))) this.#closeTabs(place);
  }

  /** Nobody goes on where a sub-agent has worked, unless that waits for the user. */
  #endChild({ parent, turn, services }: ToolRun): void {
    const place = this.#places.get(turn.logicalTurnId);
    if (!parent || !place || services.store.turns.latestOf(turn.sessionId)?.status === "waiting") return;
    this.#closeTabs(place);
  }

  /** What has to stay open is tried again with the next work. */
  #closeTabs(place: Place): void {
    const ofKind = [...this.#places.values()].flatMap((it) => (isTasks(it) === isTasks(place) ? it.ownIds : []));
    Promise.all(place.ownIds.map((id) => this.closeTab(id, place.ownIds, ofKind))).then(
      () => this.#places.delete(place.turn.logicalTurnId),
      () => {},
    );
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
