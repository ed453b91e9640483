/*
 * Changes sessions inside the cached lists without fetching them. A patch runs over each session
 * of each loaded list and is told the list's filters, so it can also drop a session from some
 * lists only. News of status and update time is such a patch, written at once or gathered by
 * session id until the next frame. Both ways share the gatherer, so that older news can't follow
 * newer.
 */
import type { InfiniteData, QueryClient } from "@tanstack/react-query";
import { onceAFrame } from "../../../ui-kit/onceAFrame.ts";
import type { SessionListPage } from "../transport/ChatTransport.ts";
import type { SessionListItem } from "../transport/normalizeListings.ts";
import { chatQueryKeys, type SessionListFilters } from "./chatQueryKeys.ts";

/** The item to show, or nothing to drop it from a list with these filters. */
export type SessionListPatch = (session: SessionListItem, filters: SessionListFilters) => SessionListItem | undefined;

type SessionNews = Pick<SessionListItem, "sessionId" | "status" | "updatedAt">;

/** A list in which nothing changes isn't written, so its observers hear of nothing. */
export function patchSessionLists(queryClient: QueryClient, patch: SessionListPatch): void {
  const lists = queryClient.getQueriesData<InfiniteData<SessionListPage>>({ queryKey: chatQueryKeys.sessionLists });
  for (const [key, list] of lists) {
    if (!list) continue;
    // The filters are the third element of the key, so this relies on the shape that sessionList
    // builds.
    const [, , filters] = key as ReturnType<typeof chatQueryKeys.sessionList>;
    const pages = list.pages.map((page) => {
      const sessions = page.sessions.flatMap((session) => patch(session, filters) ?? []);
      // Compares by identity, so a patch must return the same object for a session it leaves
      // alone. A dropped session shows up too, because its place then holds the next one or
      // nothing.
      return page.sessions.every((session, index) => session === sessions[index]) ? page : { ...page, sessions };
    });
    if (pages.some((page, index) => page !== list.pages[index])) queryClient.setQueryData(key, { ...list, pages });
  }
}

export function patchSessionListEntry(queryClient: QueryClient, news: SessionNews): void {
  // Without this, a piece gathered just before a run's end would be written after it and bring the
  // old status back.
  gatherers.get(queryClient)?.bySessionId.delete(news.sessionId);
  writeNews(queryClient, new Map([[news.sessionId, news]]));
}

const gatherers = new WeakMap<QueryClient, { bySessionId: Map<string, SessionNews>; request(): void }>();

/** For the pieces of running answers, each of which brings a new update time: writes them once a frame. */
export function patchSessionListEntrySoon(queryClient: QueryClient, news: SessionNews): void {
  const gatherer = gatherers.get(queryClient) ?? createGatherer(queryClient);
  // Later news replaces earlier news of the same session, so a frame writes only the latest.
  gatherer.bySessionId.set(news.sessionId, news);
  gatherer.request();
}

function createGatherer(queryClient: QueryClient) {
  const bySessionId = new Map<string, SessionNews>();
  const { request } = onceAFrame(() => {
    writeNews(queryClient, bySessionId);
    bySessionId.clear();
  });
  const gatherer = { bySessionId, request };
  gatherers.set(queryClient, gatherer);
  return gatherer;
}

function writeNews(queryClient: QueryClient, bySessionId: ReadonlyMap<string, SessionNews>): void {
  patchSessionLists(queryClient, (session) => {
    // A session without news is compared with itself, and so returned unchanged.
    const { status, updatedAt } = bySessionId.get(session.sessionId) ?? session;
    return status === session.status && updatedAt === session.updatedAt ? session : { ...session, status, updatedAt };
  });
}
