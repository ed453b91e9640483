/*
 * Queries for the session list, single sessions and skills, which share one rule: at most two
 * retries, and only for errors that count as retryable. The hooks for one session go through
 * sessionQuery, which derives key, fetch and enabled state from the id. The list is paged by
 * cursor; after an invalidation it fetches the first page anew and reuses cached later ones where
 * the cursors still match.
 */
import { type InfiniteData, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import type { ChatTransport, SessionListPage } from "../transport/ChatTransport.ts";
import { isRetryableAgentError } from "../transport/isRetryableAgentError.ts";
import { chatQueryKeys, normalizeSessionListFilters, type SessionListFilters } from "./chatQueryKeys.ts";

export interface QueryOptions {
  enabled?: boolean;
}

type SessionId = string | null | undefined;

/** What the agent has answered with an error, it would answer so again. */
const retry = (failureCount: number, error: Error) => failureCount < 2 && isRetryableAgentError(error);

/** The options of a query about one session. It waits while there is no id. */
export function sessionQuery<Data>(
  keyOf: (sessionId: string) => readonly string[],
  fetch: (sessionId: string) => Promise<Data>,
  sessionId: SessionId,
  { enabled = true }: QueryOptions = {},
) {
  const id = sessionId ?? "";
  return { queryKey: keyOf(id), queryFn: () => fetch(id), enabled: enabled && id.trim() !== "", retry };
}

export function useChatSessionList(transport: ChatTransport, filters?: SessionListFilters) {
  return useInfiniteQuery({
    queryKey: chatQueryKeys.sessionList(filters),
    queryFn: async ({ pageParam: cursor, client, queryKey }) => {
      // Each message brings news of the list, which by then may have dozens of pages.
      const known = client.getQueryState(queryKey)?.isInvalidated
        ? client.getQueryData<InfiniteData<SessionListPage>>(queryKey)
        : undefined;
      // A refetch walks the pages by cursor. While the list is invalidated, a cursor that the
      // cache knows is answered from there. An unknown one gives index -1, hence no page, and goes
      // to the transport.
      const knownPage = cursor && known?.pages[known.pageParams.indexOf(cursor)];
      if (knownPage) return knownPage;
      const params = { ...normalizeSessionListFilters(filters), ...(cursor && { cursor }) };
      const page = await (Object.keys(params).length > 0
        ? transport.getSessionList(params)
        : transport.getSessionList());
      const first = known?.pages[0];
      return first && known.pages.length > 1 && !cursor ? upToTheNextPage(page, first) : page;
    },
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ hasMore, nextCursor }) => (hasMore && nextCursor) || undefined,
    retry,
  });
}

/** What is new moves older sessions down. The page keeps those, and ends where the next one has begun. */
function upToTheNextPage(page: SessionListPage, before: SessionListPage): SessionListPage {
  const last = page.sessions.at(-1);
  const ids = new Set(page.sessions.map(({ sessionId }) => sessionId));
  const areJoined = before.sessions.some(({ sessionId }) => ids.has(sessionId));
  // Without a shared session there may be a gap between the two pages, so the fresh page stands
  // with its own cursor.
  if (!page.hasMore || !last || !areJoined) return page;
  // Say the old page held A at 8 and B at 7, and the fetch brings N at 9 and A at 8. B is missing
  // and not newer than A, so it is appended. A missing session newer than the last one was not
  // pushed down, and is dropped.
  const movedDown = before.sessions.filter((it) => !ids.has(it.sessionId) && it.updatedAt <= last.updatedAt);
  // The old cursor is kept, so that the next lookup finds the cached second page.
  return { ...before, sessions: [...page.sessions, ...movedDown] };
}

export function useChatSessionDetail(transport: ChatTransport, sessionId: SessionId, options?: QueryOptions) {
  return useQuery(sessionQuery(chatQueryKeys.session, transport.getSessionDetail, sessionId, options));
}

export function useSessionRecommendation(transport: ChatTransport, sessionId: SessionId, options?: QueryOptions) {
  const query = sessionQuery(chatQueryKeys.recommendation, transport.getSessionRecommendation, sessionId, options);
  // The data counts as stale at once, whatever default the query client sets.
  return useQuery({ ...query, staleTime: 0 });
}

export function useSessionContextStrip(transport: ChatTransport, sessionId: SessionId) {
  return useQuery(sessionQuery(chatQueryKeys.contextStrip, transport.getSessionContextStrip, sessionId));
}

export function useSkillList(transport: ChatTransport, { enabled }: { enabled: boolean }) {
  return useQuery({
    queryKey: chatQueryKeys.skills,
    queryFn: () => transport.getSkillList(),
    enabled,
    retry,
  });
}
