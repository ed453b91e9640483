import { useInfiniteQuery, useQuery } from "@tanstack/react-query";
import type { ChatTransport } from "../transport/ChatTransport.ts";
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
    queryFn: ({ pageParam: cursor }) => {
      const params = { ...normalizeSessionListFilters(filters), ...(cursor && { cursor }) };
      return Object.keys(params).length > 0 ? transport.getSessionList(params) : transport.getSessionList();
    },
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ hasMore, nextCursor }) => (hasMore && nextCursor) || undefined,
    retry,
  });
}

export function useChatSessionDetail(transport: ChatTransport, sessionId: SessionId, options?: QueryOptions) {
  return useQuery(sessionQuery(chatQueryKeys.session, transport.getSessionDetail, sessionId, options));
}

export function useSessionRecommendation(transport: ChatTransport, sessionId: SessionId, options?: QueryOptions) {
  const query = sessionQuery(chatQueryKeys.recommendation, transport.getSessionRecommendation, sessionId, options);
  return useQuery({ ...query, staleTime: 0 });
}

export function useSessionContextStrip(transport: ChatTransport, sessionId: SessionId, options?: QueryOptions) {
  return useQuery(sessionQuery(chatQueryKeys.contextStrip, transport.getSessionContextStrip, sessionId, options));
}

export function useSkillList(transport: ChatTransport, query = "", { enabled = true }: QueryOptions = {}) {
  return useQuery({
    queryKey: chatQueryKeys.skills(query),
    queryFn: () => transport.getSkillList(query),
    enabled,
    retry,
  });
}
