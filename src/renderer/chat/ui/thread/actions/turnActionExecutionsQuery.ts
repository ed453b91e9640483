/*
 * Builds the query options for one turn's operation results, keyed by session and turn.
 */
import { queryOptions } from "@tanstack/react-query";
import { chatQueryKeys } from "../../../runtime/queries/chatQueryKeys.ts";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";

/** How the operations of one turn went. It is fetched again when the turn is finalized, and on request. */
export function turnActionExecutionsQuery(
  { getTurnActionExecutions }: ChatTransport,
  sessionId: string,
  turnId: string,
) {
  return queryOptions({
    queryKey: chatQueryKeys.turnActions(sessionId, turnId),
    enabled: Boolean(getTurnActionExecutions && sessionId && turnId),
    // The function was destructured from the transport and is called without it, so an
    // implementation can't rely on this.
    async queryFn() {
      // A manual refetch runs even when enabled is false, so the check is repeated here.
      if (!getTurnActionExecutions) throw new Error("Action queries are unavailable");
      const executions = await getTurnActionExecutions({ sessionId, turnId });
      // Keeps another turn's answer from being cached under this key.
      if (executions.sessionId !== sessionId || executions.turnId !== turnId)
        throw new Error("Action query identity mismatch");
      return executions;
    },
    retry: false,
    staleTime: 0,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
}
