/*
 * Finds the runtime for a request or session, or creates one, and keeps it for as long as the ids
 * and the registry stay the same.
 */
import { useEffect, useMemo } from "react";
import { useChatRuntimeRegistry } from "./ChatRuntimeProvider.tsx";
import type { ChatRuntimeHandle } from "./registry/ChatRuntimeHandle.ts";

/** The runtime of the request or session, made if need be. With neither id, a draft of the caller's own. */
export function useResolvedChatRuntime({
  requestId,
  sessionId,
}: {
  requestId?: string | null;
  sessionId?: string | null;
}): ChatRuntimeHandle {
  const registry = useChatRuntimeRegistry();
  const runtime = useMemo(() => {
    const ofRequest = requestId ? registry.getRuntimeByRequestId(requestId) : undefined;
    const ofSession = sessionId ? registry.getRuntimeBySessionId(sessionId) : undefined;
    if (ofRequest && ofSession && ofRequest !== ofSession) {
      throw new Error("requestId and sessionId resolve to different chat runtimes");
    }
    // The request goes first, both here and when creating: with two unknown ids a pending runtime
    // is made for the request.
    const found = ofRequest ?? ofSession;
    if (found) return found;
    if (requestId) return registry.createPendingRuntime(requestId);
    return sessionId ? registry.getOrCreateSessionRuntime(sessionId) : registry.createDraftRuntime();
  }, [registry, requestId, sessionId]);
  // The method itself is the effect's cleanup, so it runs when the runtime changes or the
  // component unmounts, not on mount.
  useEffect(() => runtime.releaseUnclaimedDraft, [runtime]);
  return runtime;
}
