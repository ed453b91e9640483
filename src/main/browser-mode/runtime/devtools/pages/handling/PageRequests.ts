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
  // Each component and each frame tells only of its own.
  const innerOf = ({ shadowRoot, contentDocument }) => shadowRoot ?? contentDocument ?? [];
  const partsOf = (root) => [root, ...[...root.querySelectorAll("*")].flatMap(innerOf).flatMap(partsOf)];
  const moves = partsOf(document).flatMap((part) => part.getAnimations()).filter(isShort);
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
    /** Of the page, and of each frame with another site's page. */
    const sessions = new Map<unknown, unknown>([[sessionId, pageId]]);
    /** With the frame that has asked for it, or is to show it. */
    const underWay = new Map<unknown, unknown>();
    /** The document that is to take the page's place. A tab for an address has none yet. */
    let coming: unknown = opening?.url === "" ? FIRST : undefined;
    let way: DocumentWay = "address";
    let hasCome = false;
    const isBusy = (frames: unknown[]) =>
      coming !== undefined || [...underWay.values()].some((frameId) => frames.includes(frameId));
    const removals = [
      connection.onEvent("Network.requestWillBeSent", ({ requestId, loaderId, frameId, type, request }, source) => {
        const asker = source.sessionId === sessionId ? frameId : sessions.get(source.sessionId);
        if (!asker || !AWAITED.includes(String(type))) return;
        if (requestId === loaderId && frameId === pageId) {
          coming = requestId;
          way = fieldsOf(request).method === "GET" ? "address" : "form";
        }
        // The end of a worker's script, which has no loader, is told elsewhere.
        else if (loaderId) underWay.set(requestId, asker);
      }),
      connection.onEvent("Target.attachedToTarget", ({ sessionId: id, targetInfo }, source) => {
        if (source.sessionId !== sessionId) return;
        sessions.set(id, fieldsOf(targetInfo).targetId);
        connection.send("Network.enable", buffers, String(id)).catch(() => {});
      }),
      // The next document ends what the one before has asked for, and not all of that is told.
      connection.onEvent("Page.frameNavigated", ({ frame }, source) => {
        const { id, loaderId } = fieldsOf(frame);
        if (source.sessionId !== sessionId) return;
        for (const [requestId, asker] of underWay) {
          if ((id === pageId || id === asker) && requestId !== loaderId) underWay.delete(requestId);
        }
        if (id !== pageId) return;
        hasCome = true;
        if (coming === loaderId) this.ways.set(pageId, way);
        // It may be the one before that, and told late.
        if (coming === loaderId || coming === FIRST) coming = undefined;
      }),
      connection.onEvent("Network.loadingFinished", ({ requestId }) => void underWay.delete(requestId)),
      // Also of what turns out to be a download.
      connection.onEvent("Network.loadingFailed", ({ requestId }) => {
        underWay.delete(requestId);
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
        if (isBusy([pageId])) quietAt = Math.max(quietAt, performance.now() + REACHING_MS);
        else if (performance.now() >= quietAt) {
          const limit = { timeoutMs: deadline - performance.now() };
          // A page that can't tell has gone, or goes on to the next document, which is under way.
          const untilIdle = (id: unknown) =>
            evaluateInSession(connection, String(id), { expression: UNTIL_IDLE }, limit).catch(() => {});
          await untilIdle(sessionId);
          const frames = new Set([...sessions.values(), ...underWay.values()]);
          frames.delete(pageId);
          const apps = await appsAmong(connection, sessionId, [...frames]);
          await Promise.all([...sessions].map(([id, frameId]) => apps.includes(frameId) && untilIdle(id)));
          if (!isBusy([pageId, ...apps])) break;
          quietAt = performance.now() + REACHING_MS;
        }
      } while (performance.now() < deadline);
      for (const remove of removals) remove();
      if (hasCome) await forgetBlank(connection, sessionId);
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
  try {
    const { entries, currentIndex } = await connection.send("Page.getNavigationHistory", {}, sessionId);
    const before = readRecords(Visited, entries)[Number(currentIndex) - 1];
    if (before?.url === "about:blank") await connection.send("Page.resetNavigationHistory", {}, sessionId);
  } catch {
    // The page has gone by now.
  }
}

/** One takes a third of the window, or more. What stands beside it, such as a chat or advertisements, may never end fetching. */
async function appsAmong(connection: CdpConnection, sessionId: string, frameIds: unknown[]): Promise<unknown[]> {
  const apps = frameIds.map(async (frameId) => {
    const { backendNodeId } = await connection.send("DOM.getFrameOwner", { frameId }, sessionId);
    const { model } = await connection.send("DOM.getBoxModel", { backendNodeId }, sessionId);
    const { width, height } = fieldsOf(model);
    const window = await evaluateInSession(connection, sessionId, { expression: "outerWidth * outerHeight" });
    return Number(width) * Number(height) > Number(window) / 3 ? [frameId] : [];
  });
  // Of one that has gone or is hidden nobody can tell a size.
  return (await Promise.allSettled(apps)).flatMap((it) => (it.status === "fulfilled" ? it.value : []));
}
