import type { ChatSnapshotResult } from "@korvane/protocol";
import { type QueryClient, useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import type { ChatTransport, SnapshotRange } from "../transport/ChatTransport.ts";
import { chatQueryKeys } from "./chatQueryKeys.ts";
import { type QueryOptions, sessionQuery } from "./sessionQueries.ts";
import { nextPageEnd, readSnapshot, TURNS_A_PAGE, withOlderTurns } from "./snapshotPages.ts";

/** The whole session, filled from its end: the last turns come at once, the older ones go in front by themselves. */
export function useChatSnapshot(
  transport: ChatTransport,
  sessionId: string | null | undefined,
  { enabled = true }: QueryOptions = {},
) {
  const queryClient = useQueryClient();
  const read = (id: string) =>
    readSnapshot(
      (range) => readPage(transport, id, range),
      () => queryClient.getQueryData(chatQueryKeys.snapshot(id)),
    );
  const options = sessionQuery(chatQueryKeys.snapshot, read, sessionId, {
    enabled: enabled && transport.getSnapshot !== undefined,
  });
  // The cache would compare the messages by position, which every older page shifts.
  const fresh = { ...options, staleTime: 0, structuralSharing: false };
  // Asked while drawing, so that the agent reads the session while the page takes the last one down.
  if (options.enabled && !queryClient.getQueryState(options.queryKey)) void queryClient.prefetchQuery(fresh);
  const query = useQuery(fresh);
  const pageEnd = nextPageEnd(query.data);
  useOlderTurns(transport, sessionId ?? "", pageEnd && options.enabled && !query.isFetching ? pageEnd : "");
  return query;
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
