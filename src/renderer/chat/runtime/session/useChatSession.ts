import { isRestorableSessionStatus } from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import { useCallback, useState } from "react";
import { patchSessionListEntry } from "../queries/patchSessionLists.ts";
import { invalidateSnapshot, isSnapshotFresh, useChatSnapshot } from "../queries/useChatSnapshot.ts";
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
  /** The conversation opens for the first time: what was read a moment ago was read for it. */
  isFirstOpening?: boolean;
  onSessionDetailLoaded?(detail: SessionDetail): void;
}

interface Recovery {
  generation: number;
  /** With the next snapshot. One that was shown from the cache needs a recovery only if its messages were out of date. */
  due: "anyway" | "if-changed" | null;
}

export type ChatSession = ReturnType<typeof useChatSession>;

/** Binds a conversation to its session. Whenever the stream can't be trusted, it recovers: `runtimeKey` changes. */
export function useChatSession({
  transport,
  sessionId,
  restoreActiveSession,
  isFirstOpening,
  onSessionDetailLoaded,
}: ChatSessionInputs) {
  const queryClient = useQueryClient();
  const runtime = useResolvedChatRuntime({ sessionId });
  const runtimeSessionId = useStoreOnceAFrame(runtime.subscribe, () => runtime.getSnapshot().sessionId);
  const resolvedSessionId = sessionId || runtimeSessionId;
  const [isPrepared] = useState(
    () => Boolean(isFirstOpening && sessionId) && isSnapshotFresh(queryClient, `${sessionId}`),
  );
  const query = useChatSnapshot(transport, resolvedSessionId, { isPrepared });
  const { data: snapshot = null } = query;
  const isFetchedAfterMount = query.isFetchedAfterMount || isPrepared;

  const isFromCache = Boolean(sessionId) && snapshot !== null && !isFetchedAfterMount;
  const isRestoring = isFromCache && Boolean(restoreActiveSession) && isRestorableSessionStatus(snapshot.detail.status);
  const [cached] = useState(isFromCache ? snapshot : null);
  const isAsCached = cached !== null && cached.messages === snapshot?.messages;

  const [recovery, setRecovery] = useState<Recovery>({
    generation: 0,
    due: isRestoring ? "anyway" : cached && "if-changed",
  });
  // Only from a snapshot that has come: the old one would run into the same gap again.
  if (recovery.due && isFetchedAfterMount && query.isSuccess && !query.isFetching) {
    const recovers = recovery.due === "anyway" || !isAsCached;
    setRecovery({ generation: recovery.generation + (recovers ? 1 : 0), due: null });
  }
  const reloadSnapshot = useCallback(() => {
    const id = runtime.getSnapshot().sessionId;
    if (!id) return;
    void invalidateSnapshot(queryClient, id);
    setRecovery(({ generation }) => ({ generation, due: "anyway" }));
  }, [queryClient, runtime]);

  const connection = useChatConnection({
    transport,
    runtime,
    snapshot,
    onResync: reloadSnapshot,
    // From the cached cursor, the agent would play every run since then again, each with its refetches.
    deferLiveSubscription: isFromCache || recovery.due === "if-changed",
    subscribeFrom: isAsCached ? cached : snapshot,
    newSessionId: sessionId ? null : resolvedSessionId,
    recoveryGeneration: recovery.generation,
    snapshotHydrated: isFetchedAfterMount,
    onSessionDetailLoaded,
    onSessionDetailReconciled: (detail) => patchSessionListEntry(queryClient, detail),
  });
  const isLoading = (Boolean(sessionId) && query.isPending) || isRestoring;
  const { error, isFetching } = query;
  return { ...connection, isLoading, isFetching, error, reloadSnapshot, resolvedSessionId };
}
