import { isRestorableSessionStatus } from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import { useCallback, useState } from "react";
import { patchSessionListEntry } from "../queries/patchSessionLists.ts";
import { invalidateSnapshot, useChatSnapshot } from "../queries/useChatSnapshot.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import type { SessionDetail } from "../transport/normalizeSessionDetail.ts";
import { useResolvedChatRuntime } from "../useResolvedChatRuntime.ts";
import { useStoreOnceAFrame } from "../useStoreOnceAFrame.ts";
import { useChatConnection } from "./useChatConnection.ts";

interface ChatSessionInputs {
  transport: ChatTransport;
  /** None for a new chat. */
  sessionId?: string | null;
  /** A running session that is only known from the cache counts as loading until it has been read again. */
  restoreActiveSession?: boolean;
  onSessionDetailLoaded?(detail: SessionDetail): void;
}

export type ChatSession = ReturnType<typeof useChatSession>;

/** Binds a conversation to its session. Whenever the stream can't be trusted, it recovers: `runtimeKey` changes. */
export function useChatSession({
  transport,
  sessionId,
  restoreActiveSession,
  onSessionDetailLoaded,
}: ChatSessionInputs) {
  const queryClient = useQueryClient();
  const runtime = useResolvedChatRuntime({ sessionId });
  const runtimeSessionId = useStoreOnceAFrame(runtime.subscribe, () => runtime.getSnapshot().sessionId);
  const resolvedSessionId = sessionId || runtimeSessionId;
  const query = useChatSnapshot(transport, resolvedSessionId);
  const { data: snapshot = null, isFetchedAfterMount } = query;

  const isCachedAsActive =
    snapshot !== null && !isFetchedAfterMount && isRestorableSessionStatus(snapshot.detail.status);
  const isRestoring = Boolean(sessionId && restoreActiveSession) && isCachedAsActive;
  const [recovery, setRecovery] = useState({ generation: 0, awaitsSnapshot: false });
  if (isRestoring && !recovery.awaitsSnapshot) setRecovery({ ...recovery, awaitsSnapshot: true });
  // Only from a snapshot that has come: the old one would run into the same gap again.
  if (recovery.awaitsSnapshot && isFetchedAfterMount && query.isSuccess && !query.isFetching) {
    setRecovery({ generation: recovery.generation + 1, awaitsSnapshot: false });
  }
  const reloadSnapshot = useCallback(() => {
    const id = runtime.getSnapshot().sessionId;
    if (!id) return;
    void invalidateSnapshot(queryClient, id);
    setRecovery((held) => ({ ...held, awaitsSnapshot: true }));
  }, [queryClient, runtime]);

  const connection = useChatConnection({
    transport,
    runtime,
    snapshot,
    onResync: reloadSnapshot,
    deferLiveSubscription: isRestoring,
    newSessionId: sessionId ? null : resolvedSessionId,
    recoveryGeneration: recovery.generation,
    snapshotHydrated: isFetchedAfterMount,
    onSessionDetailLoaded,
    onSessionDetailReconciled: (detail) => patchSessionListEntry(queryClient, detail),
  });
  const isLoading = (Boolean(sessionId) && query.isPending) || isRestoring;
  return { ...connection, isLoading, error: query.error, reloadSnapshot, resolvedSessionId };
}
