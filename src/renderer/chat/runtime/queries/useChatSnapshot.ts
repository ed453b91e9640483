import type { ChatSnapshotResult } from "@korvane/protocol";
import { type QueryClient, useQuery, useQueryClient } from "@tanstack/react-query";
import { useCallback, useEffect } from "react";
import type { ChatTransport, SnapshotRange } from "../transport/ChatTransport.ts";
import { chatQueryKeys } from "./chatQueryKeys.ts";
import { type QueryOptions, sessionQuery } from "./sessionQueries.ts";
import { nextPageEnd, readSnapshot, TURNS_A_PAGE, withOlderTurns } from "./snapshotPages.ts";

const FRESH_MS = 1000;

interface SnapshotOptions extends QueryOptions {
  /** What the cache holds was fetched for this very conversation. */
  isPrepared?: boolean;
}

/** The whole session, filled from its end: the last turns come at once, the older ones go in front by themselves. */
export function useChatSnapshot(
  transport: ChatTransport,
  sessionId: string | null | undefined,
  { enabled, isPrepared = false }: SnapshotOptions = {},
) {
  const options = snapshotQuery(useQueryClient(), transport, sessionId, { enabled });
  const query = useQuery({ ...options, refetchOnMount: ({ state }) => !isPrepared || state.isInvalidated });
  const pageEnd = nextPageEnd(query.data);
  useOlderTurns(transport, sessionId ?? "", pageEnd && options.enabled && !query.isFetching ? pageEnd : "");
  return query;
}

/** Fetches the last turns of a session that is about to be opened, unless the cache holds some. */
export function usePrepareSnapshot(transport: ChatTransport): (sessionId: string) => Promise<void> {
  const queryClient = useQueryClient();
  return useCallback(
    async (sessionId) => {
      const options = snapshotQuery(queryClient, transport, sessionId);
      if (options.enabled && !hasSnapshot(queryClient, sessionId)) await queryClient.prefetchQuery(options);
    },
    [queryClient, transport],
  );
}

export function hasSnapshot(queryClient: QueryClient, sessionId: string): boolean {
  return queryClient.getQueryData(chatQueryKeys.snapshot(sessionId)) !== undefined;
}

/** Whether the session was read only just now, and nothing is known to have changed since. */
export function isSnapshotFresh(queryClient: QueryClient, sessionId: string): boolean {
  const { dataUpdatedAt = 0, isInvalidated } = queryClient.getQueryState(chatQueryKeys.snapshot(sessionId)) ?? {};
  return !isInvalidated && Date.now() - dataUpdatedAt < FRESH_MS;
}

function snapshotQuery(
  queryClient: QueryClient,
  transport: ChatTransport,
  sessionId: string | null | undefined,
  { enabled = true }: QueryOptions = {},
) {
  const read = (id: string) =>
    readSnapshot(
      (range) => readPage(transport, id, range),
      () => queryClient.getQueryData(chatQueryKeys.snapshot(id)),
    );
  const options = sessionQuery(chatQueryKeys.snapshot, read, sessionId, {
    enabled: enabled && transport.getSnapshot !== undefined,
  });
  // The cache would compare the messages by position, which every older page shifts.
  return { ...options, staleTime: 0, structuralSharing: false };
}

/** Also gives up a first fetch that is under way, which the cache would let stand although it began too early. */
export function invalidateSnapshot(queryClient: QueryClient, sessionId: string): Promise<void> {
  const snapshot = { queryKey: chatQueryKeys.snapshot(sessionId), exact: true };
  void queryClient.cancelQueries(snapshot);
  return queryClient.invalidateQueries(snapshot);
}

function useOlderTurns(transport: ChatTransport, sessionId: string, beforeTurnId: string): void {
  const queryClient = useQueryClient();
  const { data: page } = useQuery({
    queryKey: chatQueryKeys.olderTurns(sessionId, beforeTurnId),
    queryFn: () => readPage(transport, sessionId, { turnLimit: TURNS_A_PAGE, beforeTurnId }),
    enabled: beforeTurnId !== "",
    // There is no button for more, so nobody else could ask again.
    retry: true,
    gcTime: 0,
  });
  useEffect(() => {
    if (!page) return;
    queryClient.setQueryData<ChatSnapshotResult>(chatQueryKeys.snapshot(sessionId), (held) =>
      held && nextPageEnd(held) === beforeTurnId ? withOlderTurns(held, page) : undefined,
    );
  }, [queryClient, sessionId, beforeTurnId, page]);
}

async function readPage(transport: ChatTransport, sessionId: string, range: SnapshotRange) {
  if (!transport.getSnapshot) throw new Error("Chat transport does not support snapshots");
  const page = await transport.getSnapshot(sessionId, range);
  const fields = { sessionId, atSeq: page.atSeq, messageCount: page.messages.length };
  console.debug("[chat-history] raw snapshot response", fields);
  return page;
}
