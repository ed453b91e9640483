/*
 * Turns a stored snapshot into the messages and per-turn records that the chat draws from. The
 * turns are read first, because artifacts can only be placed once the finalizations name each
 * turn's final message. Messages are then converted one by one, and calls still open look through
 * the results of the whole snapshot for their outcome. Objects are reused wherever nothing has
 * changed, so callers may compare by identity, and stored messages and turns must be replaced
 * rather than changed in place.
 */
import { type ChatMessage, isPlainObject, type SnapshotTurn } from "@korvane/protocol";
import type { LiveArtifact, TurnFinalization } from "../state/ChatRuntimeState.ts";
import { type ExecutionTimer, settledStatusOf } from "../state/executionTimer.ts";
import { mergeArtifacts, toLiveArtifact } from "../state/finalizeTurn.ts";
import { isSameToolCallId } from "./isSameToolCallId.ts";
import { statusOfResult, toUiMessage } from "./toUiMessage.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

/** The records of a turn stand under its own id and under its logical turn's. */
export interface SnapshotThread {
  messages: UiMessage[];
  /** By the id of the turn's final message. */
  artifactsMap: ReadonlyMap<string, readonly LiveArtifact[]>;
  finalizationsByTurnId: ReadonlyMap<string, TurnFinalization>;
  executionByTurnId: ReadonlyMap<string, ExecutionTimer>;
  planTurnIds: ReadonlySet<string>;
}

export function snapshotToUiMessages(messages: readonly ChatMessage[], turns: readonly SnapshotTurn[]): SnapshotThread {
  const finalizationsByTurnId = new Map<string, TurnFinalization>();
  const executionByTurnId = new Map<string, ExecutionTimer>();
  const planTurnIds = new Set<string>();
  for (const turn of turns) {
    const { execution, finalization } = recordsOf(turn);
    // Both ids lead to the same record objects. Where the two are equal, the second round merely
    // sets the same entry again.
    for (const id of [turn.turnId, turn.logicalTurnId]) {
      if (turn.mode === "plan") planTurnIds.add(id);
      executionByTurnId.set(id, execution);
      if (finalization) finalizationsByTurnId.set(id, finalization);
    }
  }
  return {
    messages: messages.map((message) => applyToolResultStatuses(toUiMessage(message), messages)),
    artifactsMap: artifactsOf(messages, finalizationsByTurnId),
    finalizationsByTurnId,
    executionByTurnId,
    planTurnIds,
  };
}

/** Kept for each stored turn, so that views can compare a turn's records by identity. */
const turnRecords = new WeakMap<SnapshotTurn, { execution: ExecutionTimer; finalization?: TurnFinalization }>();

/**
 * The result is looked up by the turn object itself, so a turn changed in place would keep its old
 * records.
 */
function recordsOf(turn: SnapshotTurn) {
  const known = turnRecords.get(turn);
  if (known) return known;
  const { turnId, status, finalAssistantMessageId } = turn;
  const isOpen = status === "running" || status === "waiting";
  // Running and waiting turns have no finalization, and neither has a turn without a status. The
  // latter still counts as completed for the timer below, yet stays expanded, because that hangs
  // on the finalization.
  const finalization: TurnFinalization | undefined =
    status && !isOpen
      ? {
          finalAssistantMessageId,
          status,
          ...(turn.actionResultsQueryEnabled === false && { actionResultsQueryEnabled: false }),
        }
      : undefined;
  const execution: ExecutionTimer = {
    turnId,
    status: isOpen ? "running" : settledStatusOf(status ?? "completed"),
    expanded: !finalization,
    startedAt: turn.startedAt ?? null,
    settledAt: turn.endedAt ?? null,
    durationMs: turn.durationMs ?? null,
  };
  const records = { execution, finalization };
  turnRecords.set(turn, records);
  return records;
}

function artifactsOf(messages: readonly ChatMessage[], finalizations: SnapshotThread["finalizationsByTurnId"]) {
  const artifactsMap = new Map<string, readonly LiveArtifact[]>();
  for (const { role, turnId, metadata } of messages) {
    // Looked up by the message's own turn id. Without a final message there is no key to file the
    // artifacts under, so they are skipped.
    const finalId = finalizations.get(turnId)?.finalAssistantMessageId;
    const listed = metadata?.turnArtifacts;
    if (role !== "assistant" || !finalId || !Array.isArray(listed) || listed.length === 0) continue;
    const artifacts = listed.filter(isPlainObject).map(toLiveArtifact);
    // Several messages of a turn can list files, so each list is merged into what earlier messages
    // gave. For a-old and b followed by c and a-new, the final message ends up with a-new, b and
    // c.
    artifactsMap.set(finalId, mergeArtifacts(artifactsMap.get(finalId), artifacts));
  }
  return artifactsMap;
}

/** A call that isn't marked as ended takes the outcome of its result, which may lie in a later message. */
function applyToolResultStatuses(message: UiMessage, stored: readonly ChatMessage[]): UiMessage {
  if (!message.parts.some(isOpenCall)) return message;
  // Results don't carry a turn id of their own, so each takes its message's along for the choice
  // between matches below.
  const results = stored.flatMap(({ turnId, parts }) =>
    parts.flatMap((part) => (part.type === "tool-result" ? { ...part, turnId } : [])),
  );
  const parts = message.parts.map((part) => {
    if (part.type !== "tool-call" || !isOpenCall(part)) return part;
    const matching = results.filter(({ toolCallId }) => isSameToolCallId(toolCallId, part.toolCallId ?? ""));
    // Short forms repeat from turn to turn, so they come last.
    const result =
      matching.find(({ toolCallId }) => toolCallId === part.toolCallId) ??
      matching.find(({ turnId }) => turnId === message.turnId) ??
      matching[0];
    return result ? { ...part, status: statusOfResult(result) } : part;
  });
  // A call without a result keeps its part object. If that holds for all parts, the message object
  // is kept too, and with it the identity that toUiMessage preserves.
  return parts.every((part, index) => part === message.parts[index]) ? message : { ...message, parts };
}

/**
 * A missing status counts as open, so such a call can still take its result's outcome.
 */
function isOpenCall(part: UiMessagePart): boolean {
  return part.type === "tool-call" && !["succeeded", "failed", "cancelled"].includes(part.status ?? "");
}
