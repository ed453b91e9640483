/*
 * Writes the end of a turn into the state: the timer is settled, the outcome is kept under the
 * turn's id, and announced artifacts go under the id of its final message. The run flags in
 * `control` stay as they are. Artifacts are first brought to one full shape, then merged with
 * those held for that message.
 */
import { type ChatArtifact, type ChatRunEventOf, isPlainObject } from "@korvane/protocol";
import type { ChatRuntimeState, LiveArtifact, TurnFinalization } from "./ChatRuntimeState.ts";
import { withEntry } from "./copyOnWrite.ts";
import { settledStatusOf, settleExecutionTimer } from "./executionTimer.ts";

type TurnFinalized = ChatRunEventOf<"TURN_FINALIZED">;

export function finalizeTurn(state: ChatRuntimeState, event: TurnFinalized, now: number): ChatRuntimeState {
  const { turnId, status, finalAssistantMessageId, endedAt, durationMs } = event;
  const execution = settleExecutionTimer(state.execution, turnId, endedAt, settledStatusOf(status), now);
  const finalization: TurnFinalization = {
    finalAssistantMessageId,
    status,
    ...(event.actionResultsQueryEnabled === false && { actionResultsQueryEnabled: false }),
  };
  // The event's own durationMs, even 0, wins over the timer's. hasLiveTodoCard is set although the
  // card is cleared, which keeps a session detail from filling the card in again. activeTurnId
  // stays when it names another turn.
  return {
    ...state,
    finalizationsByTurnId: withEntry(state.finalizationsByTurnId, turnId, finalization),
    liveArtifactsMap: withArtifacts(state.liveArtifactsMap, event),
    modelRetry: null,
    todoCard: null,
    hasLiveTodoCard: true,
    todoCardTurnId: null,
    activeTurnId: state.activeTurnId === turnId ? null : state.activeTurnId,
    execution: { ...execution, durationMs: durationMs ?? execution.durationMs },
  };
}

function withArtifacts(held: ChatRuntimeState["liveArtifactsMap"], event: TurnFinalized) {
  const { finalAssistantMessageId: messageId, artifacts } = event;
  const announced = Array.isArray(artifacts) ? artifacts.filter(isPlainObject).map(toLiveArtifact) : [];
  if (!messageId || announced.length === 0) return held;
  return withEntry(held, messageId, mergeArtifacts(held.get(messageId), announced));
}

/** A file that is known is replaced in its place; new ones go at the end. */
export function mergeArtifacts(held: readonly LiveArtifact[] = [], added: readonly LiveArtifact[] = []) {
  // Held [a, b] and added [b2, c], where b2 has b's id, give [a, b2, c]: a Map keeps a key's first
  // position but its last value.
  return [...new Map([...held, ...added].map((file) => [file.artifactId, file])).values()];
}

export function toLiveArtifact(artifact: Partial<ChatArtifact>): LiveArtifact {
  return {
    artifactId: artifact.artifactId ?? "",
    fileName: artifact.fileName ?? "",
    filePath: artifact.filePath ?? null,
    mimeType: artifact.mimeType ?? null,
    sizeBytes: artifact.sizeBytes ?? null,
    status: artifact.status ?? "ready",
    errorMessage: artifact.errorMessage ?? null,
    downloadUrl: artifact.downloadUrl ?? null,
  };
}
