/*
 * Brings the agent's tool presentation into the chat environment store by two ways: pushed updates
 * for as long as the hook is mounted, and one request whenever the context becomes ready or its
 * generation changes. Both ways read the store afresh, drop what belongs to another context or is
 * older than what is held, and write to the same slot. A failed or invalid answer leaves that slot
 * as it was.
 */
import {
  check,
  ToolPresentationControlData,
  type ToolPresentationSnapshot,
  type ToolPresentationUpdatedMessage,
} from "@korvane/protocol";
import { useEffect } from "react";
import { useAppState } from "../state/useAppStateStore.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

type Update = ToolPresentationUpdatedMessage["payload"];

const TAG = "[tool-presentation IPC]";

/** Keeps the agent's word on how its tool calls are shown. Its answer and its events race; their numbers decide. */
export function useToolPresentationSync(): void {
  const generation = useChatEnvironmentStore((environment) => environment.generation);
  const contextReady = useAppState((appState) => appState.contextReady);

  // Subscribed once and ahead of the request, so that a push during the request is not missed. No
  // dependencies are needed, since applyUpdate reads the current generation from the store.
  useEffect(() => window.agentAPI.onToolPresentationUpdated(({ payload }) => applyUpdate(payload)), []);
  useEffect(() => {
    if (!contextReady || generation === null) return;
    // The signal does not stop the call to the agent; it only marks the answer, or its failure, as
    // no longer wanted.
    const request = new AbortController();
    requestSnapshot(generation, request.signal).catch((error) => {
      if (!request.signal.aborted) console.warn(`${TAG} snapshot request failed; using local fallback`, error);
    });
    return () => request.abort();
  }, [contextReady, generation]);
}

function applyUpdate({ snapshot, ...update }: Update): void {
  const { generation, toolPresentation } = useChatEnvironmentStore.getState();
  const details = { ...update, ...sizeOf(snapshot) };
  // With nothing held this is -1, so that a first snapshot numbered 0 still counts as newer.
  const currentSnapshotGeneration = toolPresentation?.snapshotGeneration ?? -1;
  console.info(`${TAG} snapshot update received`, details);
  // While the generation is null no update matches, so pushes before the context is known are
  // dropped.
  if (update.contextLifecycleGeneration !== generation) {
    console.info(`${TAG} snapshot update ignored for another context`, {
      ...details,
      currentContextLifecycleGeneration: generation,
    });
  } else if (update.snapshotGeneration <= currentSnapshotGeneration) {
    // An equal number is a repeat: with 4 held, 3 and 4 are dropped and 5 is applied.
    console.info(`${TAG} snapshot update ignored as stale`, { ...details, currentSnapshotGeneration });
  } else {
    useChatEnvironmentStore.setState({ toolPresentation: { snapshot, snapshotGeneration: update.snapshotGeneration } });
    console.info(`${TAG} snapshot update applied`, details);
  }
}

async function requestSnapshot(contextLifecycleGeneration: number, signal: AbortSignal): Promise<void> {
  console.info(`${TAG} requesting snapshot`, { contextLifecycleGeneration });
  const answer = await window.agentAPI.control({ resource: "toolPresentation", action: "get", params: {} });
  // Read only after the await, because a push may have filled the store in the meantime.
  const { generation, toolPresentation } = useChatEnvironmentStore.getState();
  if (signal.aborted || generation !== contextLifecycleGeneration) return;
  if (!answer.ok) return console.warn(`${TAG} snapshot request was rejected; using local fallback`);
  const data = check(ToolPresentationControlData, answer.data);
  if (!data.ok) {
    return console.warn(`${TAG} snapshot payload was invalid; using local fallback`, {
      issueCount: data.issues.length,
    });
  }

  // An answer without a number counts as 0 and gives way to a held snapshot with a higher one. The
  // content revision is taken out for the log alone.
  const { snapshotGeneration = 0, contentRevision = null, ...snapshot } = data.value;
  // Unlike a push, an answer with an equal number is written: with 4 held, 4 replaces it and 3
  // does not.
  if (toolPresentation && snapshotGeneration < toolPresentation.snapshotGeneration) return;
  useChatEnvironmentStore.setState({ toolPresentation: { snapshot, snapshotGeneration } });
  const details = { contextLifecycleGeneration, snapshotGeneration, contentRevision, ...sizeOf(snapshot) };
  console.info(`${TAG} snapshot received`, details);
}

function sizeOf({ schemaVersion, entries }: ToolPresentationSnapshot) {
  return { schemaVersion, entryCount: entries.length };
}
