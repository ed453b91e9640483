import { setTimeout as pause } from "node:timers/promises";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { acquirePageSession, releasePageSession } from "../targets/sessions.ts";

/** What a page keeps open, such as the stream of a chat, holds up nobody for longer. */
const PATIENCE_MS = 5000;
/** For the page to show what has come, or to ask for more. */
const DRAWING_MS = 50;
const PAUSE_MS = 20;
/** Within it of most acts the page begins to fetch what comes of them. */
export const AT_ONCE_MS = 50;
const AWAITED = ["Document", "Script", "XHR", "Fetch"];

/**
 * Until a page has fetched what an act of the agent asked for, it shows what was there before: the figures of another month
 * under the new heading, another order below what was searched for. So a look waits for that.
 */
export class PageRequests {
  private readonly byPage = new Map<string, Promise<unknown>>();

  constructor(private readonly connection: CdpConnection) {}

  /** Within `delayMs` of the act the page begins to fetch what comes of it. */
  async follow<Result>(pageId: string, delayMs: number, act: () => Promise<Result>): Promise<Result> {
    const { connection } = this;
    // The act itself tells what is wrong with the page.
    const sessionId = await acquirePageSession(connection, pageId).catch(() => undefined);
    if (!sessionId) return act();
    /** With their frames. */
    const underWay = new Map<unknown, unknown>();
    /** Of the page itself: it counts until its scripts have run, since only then they have asked for the rest. */
    let documentId: unknown;
    const end = ({ requestId }: { requestId?: unknown }) => void underWay.delete(requestId);
    const removals = [
      connection.onEvent("Network.requestWillBeSent", ({ requestId, loaderId, frameId, type }, source) => {
        if (source.sessionId !== sessionId || !AWAITED.includes(String(type))) return;
        // A frame's next document ends what the one before has asked for, and not all of that is told.
        if (requestId === loaderId) for (const [id, frame] of underWay) if (frame === frameId) underWay.delete(id);
        if (requestId === loaderId && frameId === pageId) documentId = requestId;
        // The end of another site's frame is told elsewhere, and a look doesn't read what is in frames.
        if (requestId !== loaderId || requestId === documentId) underWay.set(requestId, frameId);
      }),
      // It tells of which document, as the one before may still be at it.
      connection.onEvent("Page.lifecycleEvent", ({ name, loaderId }, source) => {
        if (source.sessionId === sessionId && name === "DOMContentLoaded") underWay.delete(loaderId);
      }),
      connection.onEvent("Network.loadingFinished", (finished) => finished.requestId === documentId || end(finished)),
      connection.onEvent("Network.loadingFailed", end),
      connection.onEvent("Target.detachedFromTarget", (detached) => {
        if (detached.sessionId === sessionId) underWay.clear();
      }),
    ];
    // In force at once, though a page that has crashed or waits for its document never answers.
    const buffers = { maxTotalBufferSize: 0, maxResourceBufferSize: 0 };
    connection.send("Network.enable", buffers, sessionId).catch(() => {});
    connection.send("Page.enable", {}, sessionId).catch(() => {});
    connection.send("Page.setLifecycleEventsEnabled", { enabled: true }, sessionId).catch(() => {});
    try {
      return await act();
    } finally {
      const done = untilNone(underWay, delayMs).then(() => {
        for (const remove of removals) remove();
        // The session may serve others afterwards.
        connection.send("Page.setLifecycleEventsEnabled", { enabled: false }, sessionId).catch(() => {});
        connection.send("Network.disable", {}, sessionId).catch(() => {});
        void releasePageSession(connection, pageId, sessionId);
      });
      const all = Promise.all([this.byPage.get(pageId), done]).then(() => {
        if (this.byPage.get(pageId) === all) this.byPage.delete(pageId);
      });
      this.byPage.set(pageId, all);
    }
  }

  async settled(pageId: string): Promise<void> {
    await this.byPage.get(pageId);
  }
}

async function untilNone(underWay: ReadonlyMap<unknown, unknown>, delayMs: number): Promise<void> {
  const deadline = performance.now() + PATIENCE_MS;
  let quietAt = performance.now() + delayMs;
  while (performance.now() < Math.min(quietAt, deadline)) {
    await pause(PAUSE_MS);
    if (underWay.size > 0) quietAt = Math.max(quietAt, performance.now() + DRAWING_MS);
  }
}
