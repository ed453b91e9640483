import { queryClient, rereadQueries } from "../../../shell/operations/queryClient.ts";
import { isRunEnd } from "../state/EventEnvelope.ts";

/**
 * Reads all queries whose key begins with these names again when a chat turn ends or waits for an answer, because the agent
 * announces nothing that a chat has written. Chat events are many, so listening waits for the first such query.
 */
export function rereadAfterChatTurns(...family: string[]): () => void {
  let stopListening: (() => void) | undefined;
  const stopWaiting = queryClient.getQueryCache().subscribe(({ query }) => {
    if (family.some((name, index) => query.queryKey[index] !== name)) return;
    stopListening ??= window.agentAPI.chat.onEvent(({ event }) => {
      if (isRunEnd(event) || event.type === "WAITING_REQUESTED") void rereadQueries(family);
    });
  });
  return () => {
    stopWaiting();
    stopListening?.();
  };
}
