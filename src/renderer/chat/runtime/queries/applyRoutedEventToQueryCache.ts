/*
 * Decides for each chat event which cached queries to patch, drop or have read again. Status and
 * update time go straight into the session lists, at once for events that change the session and
 * gathered for the others. Queries are invalidated only for the few events that call for it, so
 * the many pieces of a running answer cause no fetches.
 */
import { type ChatEventMessage, isStreamControlEvent, readCustomEvent } from "@korvane/protocol";
import type { QueryClient, QueryKey } from "@tanstack/react-query";
import { isRunEnd } from "../state/EventEnvelope.ts";
import { chatQueryKeys } from "./chatQueryKeys.ts";
import { patchSessionListEntry, patchSessionListEntrySoon } from "./patchSessionLists.ts";
import { invalidateSnapshot } from "./useChatSnapshot.ts";

/** Brings what is cached of the event's session up to date. */
export function applyRoutedEventToQueryCache(queryClient: QueryClient, envelope: ChatEventMessage): void {
  const { event, sessionId, sessionStatus: status, sessionUpdatedAt: updatedAt } = envelope;
  if (isStreamControlEvent(event)) return;
  const invalidate = (queryKey: QueryKey) => void queryClient.invalidateQueries({ queryKey });
  const custom = event.type === "CUSTOM" ? readCustomEvent(event) : null;
  // These events also change the session, so they refresh the lists and details as well as the
  // snapshot.
  const changesThread = isRunEnd(event) || event.type === "WAITING_REQUESTED" || event.type === "WAITING_RESOLVED";
  const changesSession = changesThread || event.type === "RUN_STARTED" || custom?.name === "SESSION_TITLE_UPDATED";

  if (event.type === "TURN_FINALIZED") invalidate(chatQueryKeys.turnActions(sessionId, event.turnId));
  // The immediate form also discards news still waiting for the same session, which would
  // otherwise overwrite this status later.
  (changesSession ? patchSessionListEntry : patchSessionListEntrySoon)(queryClient, { sessionId, status, updatedAt });
  // Removed rather than invalidated, so the recommendation from before the run isn't served from
  // the cache meanwhile.
  if (event.type === "RUN_STARTED") queryClient.removeQueries({ queryKey: chatQueryKeys.recommendation(sessionId) });
  if (event.type === "SESSION_RECOMMENDATION_READY") invalidate(chatQueryKeys.recommendation(sessionId));
  if (changesSession) {
    invalidate(chatQueryKeys.sessionLists);
    invalidate(chatQueryKeys.session(sessionId));
    invalidate(chatQueryKeys.contextStrip(sessionId));
  }
  if (custom?.name === "plan-review-updated") invalidate(chatQueryKeys.sessionLists);
  if (changesThread) void invalidateSnapshot(queryClient, sessionId);
  // The snapshot read again is the sub-agent's own, not that of the session the event came in on.
  if (custom?.name === "SUB_AGENT_STATUS" && custom.value.status !== "pending") {
    void invalidateSnapshot(queryClient, custom.value.subSessionId);
  }
}
