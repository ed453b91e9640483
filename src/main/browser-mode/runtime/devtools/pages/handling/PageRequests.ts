import { setTimeout as pause } from "node:timers/promises";
import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { fieldsOf, readRecords } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import type { OpeningPages } from "../../targets/OpeningPages.ts";
import { acquirePageSession, releasePageSession } from "../../targets/sessions.ts";
import { isUserVisiblePage, type PageTarget } from "../../targets/targetInfo.ts";

/** What a page keeps open, such as the stream of a chat, holds up nobody for longer. */
const PATIENCE_MS = 5000;
/** For what has come to reach the page's scripts. */
const REACHING_MS = 50;
const PAUSE_MS = 20;
/** A page that has crashed, or waits for its document, doesn't answer. */
const ANSWER_MS = 1000;
/** A document that may have been asked for before anybody could listen. */
const FIRST = "first";
const AWAITED = ["Document", "Script", "XHR", "Fetch"];
/** Behind another tab or minimised, a page draws twice a second, and a menu takes seconds to open, unless it is filmed. */
export const SMALLEST_FILM = { maxWidth: 1, maxHeight: 1 };

/**
 * Until the page has drawn, which it may do in several steps before it asks for its figures. Short moves end at once: what
 * fades in is unseen at first, a drawer comes from beside the window, and a list that is closed still fades out.
 */
const UNTIL_IDLE = `(async () => {
  if (document.readyState === "loading") await new Promise((done) => addEventListener("DOMContentLoaded", done));
  const drawn = async () => {
    await new Promise((done) => [requestAnimationFrame(done), setTimeout(done, 200)]);
    await scheduler.postTask(() => {}, { priority: "background" });
  };
  await drawn();
  const isShort = ({ playState, playbackRate, effect }) =>
    playState === "running" && playbackRate !== 0 && effect?.getComputedTiming().endTime <= 1000;
  const moves = document.getAnimations().filter(isShort);
  for (const move of moves) move.finish();
  if (moves.length > 0) await drawn();
})()`;

/** Those of other sites have a process and a session of their own. `OpeningPages` lets each begin. */
const FRAMES = { waitForDebuggerOnStart: true, flatten: true, filter: [{ type: "iframe" }] };

const Visited = openRecord({ url: z.string() });

/** By its address, also where a form's answer has led there, or as that answer. */
export type DocumentWay = "address" | "form";

/**
 * Until a page has fetched what an act of the agent asked for, it shows what was there before: the figures of another month
 * under the new heading, another order below what was searched for. So a look waits for that.
 */
export class PageRequests {
  private readonly byPage = new Map<string, Promise<unknown>>();
  /** How the last page came there that an act of the agent has brought. */
  readonly ways = new Map<string, DocumentWay>();

  constructor(
    private readonly connection: CdpConnection,
    private readonly openingPages: OpeningPages,
  ) {}

  /** Within `delayMs` of the act the page begins to fetch what comes of it, perhaps in a page that it opens. */
  async follow<Result>(pageId: string, delayMs: number, act: () => Promise<Result>): Promise<Result> {
    // The act itself tells what is wrong with the page.
    const untilFetched = await this.listen(pageId).catch(() => undefined);
    if (!untilFetched) return act();
    const ignoreOpened = this.openingPages.prepare(async (page) => {
      if (!isUserVisiblePage(page)) return;
      const listening = this.listen(page.targetId, page);
      this.holdUp(page.targetId, async () => (await listening)(0));
      await listening;
    });
    try {
      return await act();
    } finally {
      this.holdUp(pageId, () => untilFetched(delayMs).finally(ignoreOpened));
    }
  }

  async settled(pageId: string): Promise<void> {
    await this.byPage.get(pageId);
  }

  private holdUp(pageId: string, untilFetched: () => Promise<void>): void {
    const all = Promise.allSettled([this.byPage.get(pageId), untilFetched()]).then(() => {
      if (this.byPage.get(pageId) === all) this.byPage.delete(pageId);
    });
    this.byPage.set(pageId, all);
  }

  private async listen(pageId: string, opening?: PageTarget): Promise<(delayMs: number) => Promise<void>> {
    const { connection } = this;
    const sessionId = await acquirePageSession(connection, pageId);
    const buffers = { maxTotalBufferSize: 0, maxResourceBufferSize: 0 };
    const sessionIds = new Set<unknown>([sessionId]);
    /** With the frame that has asked for it, or is to show it. */
    const underWay = new Map<unknown, unknown>();
    const framed = new Map<unknown, unknown>();
    /** The document that is to take the page's place. A tab for an address has none yet. */
    let coming: unknown = opening?.url === "" ? FIRST : undefined;
    let way: DocumentWay = "address";
    const forget = (requests: Map<unknown, unknown>, frameId: unknown) => {
      for (const [requestId, asker] of requests) if (asker === frameId) requests.delete(requestId);
    };
    const isBusy = () => coming !== undefined || underWay.size > 0;
    const removals = [
      connection.onEvent("Network.requestWillBeSent", ({ requestId, loaderId, frameId, type, request }, source) => {
        if (!sessionIds.has(source.sessionId) || !AWAITED.includes(String(type))) return;
        if (requestId === loaderId && frameId === pageId) {
          coming = requestId;
          way = fieldsOf(request).method === "GET" ? "address" : "form";
        }
        // The end of a worker's script, which has no loader, is told elsewhere.
        else if (loaderId) (requestId === loaderId ? framed : underWay).set(requestId, frameId);
      }),
      connection.onEvent("Page.frameDetached", ({ frameId, reason }) => {
        // Another site's page comes there, and tells in its own session when it has.
        if (reason === "swap") return;
        for (const requests of [underWay, framed]) forget(requests, frameId);
      }),
      connection.onEvent("Target.attachedToTarget", async ({ sessionId: id, targetInfo }, source) => {
        if (source.sessionId !== sessionId) return;
        sessionIds.add(id);
        connection.send("Network.enable", buffers, String(id)).catch(() => {});
        const { targetId } = fieldsOf(targetInfo);
        // An app is most of the page. What stands beside it, such as a chat, may never end fetching.
        if ((await shareOf(connection, sessionId, targetId)) > 1 / 3) return;
        sessionIds.delete(id);
        forget(underWay, targetId);
      }),
      // The next document ends what the one before has asked for, and not all of that is told.
      connection.onEvent("Page.frameNavigated", ({ frame }, source) => {
        const { id, loaderId } = fieldsOf(frame);
        if (source.sessionId !== sessionId || id !== pageId) return;
        underWay.clear();
        framed.clear();
        if (coming === loaderId) this.ways.set(pageId, way);
        // It may be the one before that, and told late.
        if (coming === loaderId || coming === FIRST) coming = undefined;
      }),
      connection.onEvent("Network.loadingFinished", ({ requestId }) => {
        underWay.delete(requestId);
        framed.delete(requestId);
      }),
      // Also of what turns out to be a download.
      connection.onEvent("Network.loadingFailed", ({ requestId }) => {
        underWay.delete(requestId);
        framed.delete(requestId);
        if (coming === requestId) coming = undefined;
      }),
      connection.onEvent("Target.detachedFromTarget", (detached) => {
        if (detached.sessionId !== sessionId) return;
        underWay.clear();
        coming = undefined;
      }),
    ];
    connection.send("Network.enable", buffers, sessionId).catch(() => {});
    connection.send("Target.setAutoAttach", { ...FRAMES, autoAttach: true }, sessionId).catch(() => {});
    connection.send("Page.enable", {}, sessionId).catch(() => {});
    connection.send("Page.startScreencast", SMALLEST_FILM, sessionId).catch(() => {});
    // Only from its answer on nothing is missed of what a page asks for just as it moves to another process. One that is
    // opening answers later.
    const limit = { timeoutMs: ANSWER_MS };
    if (!opening) await connection.send("Page.getFrameTree", {}, sessionId, limit).catch(() => {});
    return async (delayMs) => {
      const deadline = performance.now() + PATIENCE_MS;
      let quietAt = performance.now() + delayMs;
      do {
        await pause(PAUSE_MS);
        if (isBusy()) quietAt = Math.max(quietAt, performance.now() + REACHING_MS);
        else if (performance.now() >= quietAt) {
          const limit = { timeoutMs: deadline - performance.now() };
          // A page that can't tell has gone, or goes on to the next document, which is under way.
          const untilIdle = (id: unknown) =>
            evaluateInSession(connection, String(id), { expression: UNTIL_IDLE }, limit).catch(() => {});
          await Promise.all([...sessionIds].map(untilIdle));
          for (const [requestId, frameId] of framed) {
            if ((await shareOf(connection, sessionId, frameId)) === 0) framed.delete(requestId);
          }
          if (!isBusy() && framed.size === 0) break;
        }
      } while (performance.now() < deadline);
      for (const remove of removals) remove();
      // A page that has gone by now has nothing to forget.
      await forgetBlank(connection, sessionId).catch(() => {});
      // The session may serve others afterwards.
      connection.send("Network.disable", {}, sessionId).catch(() => {});
      connection.send("Target.setAutoAttach", { ...FRAMES, autoAttach: false }, sessionId).catch(() => {});
      connection.send("Page.stopScreencast", {}, sessionId).catch(() => {});
      void releasePageSession(connection, pageId, sessionId);
    };
  }
}

/** Many forms go back once they have saved, and would come to the empty page from which the tab has come here. */
async function forgetBlank(connection: CdpConnection, sessionId: string): Promise<void> {
  const { entries, currentIndex } = await connection.send("Page.getNavigationHistory", {}, sessionId);
  const before = readRecords(Visited, entries)[Number(currentIndex) - 1];
  if (before?.url === "about:blank") await connection.send("Page.resetNavigationHistory", {}, sessionId);
}

/** Of the window, as it stands in the page. Nothing, when it is hidden. */
async function shareOf(connection: CdpConnection, sessionId: string, frameId: unknown): Promise<number> {
  try {
    const { backendNodeId } = await connection.send("DOM.getFrameOwner", { frameId }, sessionId);
    const { model } = await connection.send("DOM.getBoxModel", { backendNodeId }, sessionId);
    const { width, height } = fieldsOf(model);
    const window = await evaluateInSession(connection, sessionId, { expression: "outerWidth * outerHeight" });
    return Number(height) > 1 ? (Number(width) * Number(height)) / Number(window) : 0;
  } catch {
    return 0;
  }
}
