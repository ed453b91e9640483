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
  /** Where it works: in the last of its own, unless it has gone to another. */
  pageId?: string;
  /** When that was loaded, if somebody has worked there since. The session hears it once. */
  standsSince?: number;
  /** Behind the places in the last list that the session saw. Tabs come and go, and a place is soon another tab's. */
  listedIds: string[];
}

export type AskIn = (pageId?: string) => AskBrowser;

const TOOLS_WITHOUT_PAGE: string[] = [
  BROWSER_TOOLS.TABS,
  BROWSER_TOOLS.NEW_TAB,
  BROWSER_TOOLS.SWITCH_TAB,
  BROWSER_TOOLS.CLOSE_TAB,
  BROWSER_TOOLS.GET_DOWNLOADS,
];
const CHOOSING_TOOLS: string[] = [BROWSER_TOOLS.NAVIGATE, BROWSER_TOOLS.NEW_TAB, BROWSER_TOOLS.SWITCH_TAB];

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
  askFor(run: ToolRun, askIn: AskIn, lastUrl: () => string | undefined): AskBrowser {
    return async (tool, params) => {
      const place = this.#placeOf(run);
      // What the person has in front is never led elsewhere, nor what stands as it was left.
      if (tool === BROWSER_TOOLS.NAVIGATE)
        Object.assign(place, { pageId: place.ownIds.at(-1), standsSince: undefined });
      if (!place.pageId && !TOOLS_WITHOUT_PAGE.includes(tool)) {
        const goesOn = tool !== BROWSER_TOOLS.NAVIGATE;
        // Each run of a task begins like the first.
        const left = goesOn && !run.turn.taskId ? { leftId: this.#pageLeftBy(run), url: lastUrl() } : {};
        const begun = checked(ChosenTab, await askIn()(BROWSER_TOOLS.NEW_TAB, { isBehind: true, goesOn, ...left }));
        if (begun.pageId !== left.leftId) place.ownIds.push(begun.pageId);
        Object.assign(place, begun);
        this.#tidyUp(run);
      }
      const index = "index" in params ? params.index : undefined;
      const pageId = index === undefined ? undefined : place.listedIds[index];
      if (index !== undefined && !pageId) throw new Error(run.say("browser.tabNotListed", { index }));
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
      return answer;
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
    const { turn } = run;
    const place: Place = this.#places.get(turn.logicalTurnId) ?? { turn, ownIds: [], listedIds: [] };
    this.#places.set(turn.logicalTurnId, place);
    if (place.signal !== run.signal) run.signal.addEventListener("abort", () => this.#endChild(run), { once: true });
    place.signal = run.signal;
    return place;
  }

  #pageLeftBy({ turn: { sessionId } }: ToolRun): string | undefined {
    const places = [...this.#places.values()];
    const { pageId = "" } = places.findLast((it) => it.turn.sessionId === sessionId && it.pageId) ?? {};
    // In one of the person's it has worked only for that answer.
    return places.some(({ ownIds }) => ownIds.includes(pageId)) ? pageId : undefined;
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
    const over = partition(finished, ({ turn }) => turn.taskId !== null).flatMap((works) => works.slice(0, -1));
    const inUse = difference(places, over).map(({ pageId }) => pageId);
    for (const { turn, ownIds } of over.filter((it) => !it.ownIds.some((id) => inUse.includes(id)))) {
      // A chat comes back to what couldn't be closed, such as a form that it has filled in.
      this.#closeTabs(ownIds).then(
        () => this.#places.delete(turn.logicalTurnId),
        () => {},
      );
    }
  }

  /** Nobody goes on where a sub-agent has worked, unless that waits for the user. */
  #endChild({ parent, turn, services }: ToolRun): void {
    const place = this.#places.get(turn.logicalTurnId);
    if (!parent || !place || services.store.turns.latestOf(turn.sessionId)?.status === "waiting") return;
    this.#places.delete(turn.logicalTurnId);
    this.#closeTabs(place.ownIds).catch(() => {});
  }

  #closeTabs(ofWork: string[]): Promise<unknown> {
    return Promise.all(ofWork.map((id) => this.closeTab(id, ofWork)));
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
