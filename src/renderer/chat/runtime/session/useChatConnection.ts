import { type ChatSnapshotResult, isActiveSessionStatus, isTerminalSessionStatus } from "@korvane/protocol";
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { ChatRuntimeHandle } from "../registry/ChatRuntimeHandle.ts";
import { Outbox } from "../requests/Outbox.ts";
import { createChatConnection } from "../stream/createChatConnection.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import type { SessionDetail } from "../transport/normalizeSessionDetail.ts";
import { acquireSessionSubscription, refreshSessionSubscription } from "../transport/sessionSubscriptions.ts";
import { useStoreOnceAFrame } from "../useStoreOnceAFrame.ts";
import { applySnapshotToRuntime, isOwnRequest } from "./applySnapshotToRuntime.ts";
import type { ConnectFrom } from "./ChatClientProvider.tsx";
import { type SnapshotRecords, useSnapshotRecords } from "./useSnapshotRecords.ts";

/** What the view model reads besides the chat client. It outlives a recovery. */
export interface ChatSessionContext extends SnapshotRecords {
  runtime: ChatRuntimeHandle;
  /** The snapshot was fetched for this conversation, not just found in the cache. */
  snapshotHydrated: boolean;
  /** Its `current` is the pending request. */
  pendingRequestRef: Outbox;
}

interface ChatConnectionInputs {
  transport: ChatTransport;
  runtime: ChatRuntimeHandle;
  snapshot: ChatSnapshotResult | null;
  onResync(): void;
  deferLiveSubscription: boolean;
  /** The snapshot from whose cursor the agent is to send the events. */
  subscribeFrom: ChatSnapshotResult | null;
  /** The session that a new chat has turned out to be, to be followed before its snapshot has come. */
  newSessionId: string | null;
  recoveryGeneration: number;
  snapshotHydrated: boolean;
  onSessionDetailLoaded?(detail: SessionDetail): void;
  onSessionDetailReconciled(detail: SessionDetail): void;
}

/** Holds one conversation's runtime, snapshot and subscription together, and says when its client is to follow. */
export function useChatConnection(inputs: ChatConnectionInputs) {
  const { runtime, snapshot, recoveryGeneration, snapshotHydrated } = inputs;
  const runtimeKey = `${runtimeConnectionKey(runtime)}:recovery-${recoveryGeneration}`;
  const records = useSnapshotRecords(snapshot);
  const [outbox] = useState(() => new Outbox());
  useEffect(() => runtime.events.onChatError((refusal) => outbox.noteRefusal(refusal)), [runtime, outbox]);

  const standing = useStoreOnceAFrame(runtime.subscribe, () => standingOf(runtime, snapshot, outbox));
  const live = standing === "live";
  useSnapshotArrival(inputs, records, outbox, live);
  useResyncWhileBehind(inputs, standing === "behind");
  useSessionSubscription(inputs, runtimeKey);

  const connection = useConnectFrom(inputs);
  const context = useMemo(
    (): ChatSessionContext => ({ ...records, runtime, snapshotHydrated, pendingRequestRef: outbox }),
    [records, runtime, snapshotHydrated, outbox],
  );
  return { runtimeKey, snapshot, connection, live, context };
}

/** "behind": a run is going on that neither the snapshot nor this conversation has begun. */
function standingOf(runtime: ChatRuntimeHandle, snapshot: ChatSnapshotResult | null, outbox: Outbox) {
  if (!snapshot) return "live";
  const now = runtime.getSnapshot();
  const { sessionStatus } = now.state.control;
  if (now.cancelRequestedRequestId !== null || isTerminalSessionStatus(sessionStatus)) return "resting";
  if (isActiveSessionStatus(snapshot.detail.status) || isOwnRequest(now, outbox.current)) return "live";
  return isActiveSessionStatus(sessionStatus) ? "behind" : "resting";
}

function useSnapshotArrival(inputs: ChatConnectionInputs, records: SnapshotRecords, outbox: Outbox, live: boolean) {
  const { runtime, snapshot } = inputs;
  const { sessionDetail: detail, snapshotCursor } = records;
  const lastCursor = useRef(snapshotCursor);
  const onArrival = useEffectEvent(() => {
    if (!snapshot || !detail) return;
    const arrival = { snapshot, detail, records, live, previousCursor: lastCursor.current };
    lastCursor.current = snapshotCursor;
    if (applySnapshotToRuntime(runtime, { ...arrival, pendingRequest: outbox.current })) {
      inputs.onSessionDetailReconciled(detail);
    }
    inputs.onSessionDetailLoaded?.(detail);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each reading of the session, not for older pages
  useEffect(() => onArrival(), [runtime, detail, snapshot?.asOf, snapshot?.atSeq]);
}

/** Once for each version of the snapshot, so that an agent that stays behind isn't asked for ever. */
function useResyncWhileBehind({ snapshot, onResync }: ChatConnectionInputs, isBehind: boolean): void {
  const version = isBehind && snapshot ? `${snapshot.streamEpoch}:${snapshot.atSeq}` : null;
  const resync = useEffectEvent(onResync);
  useEffect(() => {
    if (version) resync();
  }, [version]);
}

/** Live or not: only a subscriber hears of a run that begins elsewhere. */
function useSessionSubscription(inputs: ChatConnectionInputs, runtimeKey: string): void {
  const { transport, subscribeFrom: snapshot, newSessionId, deferLiveSubscription } = inputs;
  const sessionId = deferLiveSubscription ? null : (snapshot?.sessionId ?? newSessionId);
  const readCursor = useEffectEvent(() => (snapshot ? replayOf(snapshot).cursor : undefined));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first snapshot and each recovery bring a new cursor
  useEffect(() => {
    if (!sessionId) return;
    const cursor = readCursor();
    if (cursor) refreshSessionSubscription(transport, sessionId, cursor);
    return acquireSessionSubscription(transport, sessionId, cursor);
  }, [transport, sessionId, runtimeKey, snapshot === null]);
}

function useConnectFrom(inputs: ChatConnectionInputs): ConnectFrom {
  const { runtime, transport } = inputs;
  const latest = useLatest(inputs);
  return useCallback(
    (snapshot) =>
      createChatConnection(
        { runtime, sendRequest: transport.sendRequest },
        () => runtime.getSnapshot().sessionId ?? snapshot?.sessionId ?? null,
        {
          ...(snapshot && replayOf(snapshot)),
          onResync: () => latest.current.onResync(),
        },
      ),
    [runtime, transport, latest],
  );
}

/** A session that has ended has nothing to replay. */
function replayOf({ detail, streamEpoch, atSeq, replayAfterSeq, replayEvents }: ChatSnapshotResult) {
  return isActiveSessionStatus(detail.status)
    ? { cursor: { streamEpoch, afterSeq: replayAfterSeq }, bootstrapEvents: replayEvents }
    : { cursor: { streamEpoch, afterSeq: atSeq } };
}

const runtimeKeys = new WeakMap<ChatRuntimeHandle, string>();
let runtimeCount = 0;

function runtimeConnectionKey(runtime: ChatRuntimeHandle): string {
  const key = runtimeKeys.get(runtime) ?? `runtime-${++runtimeCount}`;
  runtimeKeys.set(runtime, key);
  return key;
}
