import type { ChatSnapshotResult } from "@korvane/protocol";
import { isEqual, uniqBy } from "es-toolkit";
import type { SnapshotRange } from "../transport/ChatTransport.ts";

export const TURNS_A_PAGE = 20;

/**
 * The session's newest page, and older ones only until they meet what is held: a turn that another has followed no
 * longer changes. What is as it was held keeps its identity, so that it isn't drawn again.
 */
export async function readSnapshot(
  readPage: (range: SnapshotRange) => Promise<ChatSnapshotResult>,
  getHeld: () => ChatSnapshotResult | undefined,
): Promise<ChatSnapshotResult> {
  let fresh = await readPage({ turnLimit: TURNS_A_PAGE });
  while (leavesHole(getHeld(), fresh)) {
    fresh = withOlderTurns(fresh, await readPage({ turnLimit: TURNS_A_PAGE, beforeTurnId: nextPageEnd(fresh) }));
  }
  const held = getHeld();
  return held ? keepUnchanged(held, continueWith(held, fresh)) : fresh;
}

/** The turn before which the next older page ends. None once the session is whole. */
export function nextPageEnd(snapshot: ChatSnapshotResult | undefined): string | undefined {
  return snapshot?.hasOlderTurns ? snapshot.turns[0]?.turnId : undefined;
}

/** Detail and cursor stay those of the newer part. */
export function withOlderTurns(newer: ChatSnapshotResult, older: ChatSnapshotResult): ChatSnapshotResult {
  const subAgentSessions = [...(newer.subAgentSessions ?? []), ...(older.subAgentSessions ?? [])];
  return {
    ...newer,
    hasOlderTurns: older.hasOlderTurns,
    turns: [...older.turns, ...newer.turns],
    messages: [...older.messages, ...newer.messages],
    subAgentSessions: uniqBy(subAgentSessions, ({ sessionId }) => sessionId),
  };
}

function leavesHole(held: ChatSnapshotResult | undefined, fresh: ChatSnapshotResult): boolean {
  if (!held?.turns.length || !nextPageEnd(fresh)) return false;
  const freshTurnIds = new Set(fresh.turns.map(({ turnId }) => turnId));
  return !held.turns.some(({ turnId }) => freshTurnIds.has(turnId));
}

function continueWith(held: ChatSnapshotResult, fresh: ChatSnapshotResult): ChatSnapshotResult {
  const meeting = held.turns.findIndex(({ turnId }) => turnId === nextPageEnd(fresh));
  if (meeting < 0) return fresh;
  const turns = held.turns.slice(0, meeting);
  const turnIds = new Set(turns.map(({ turnId }) => turnId));
  return withOlderTurns(fresh, { ...held, turns, messages: held.messages.filter(({ turnId }) => turnIds.has(turnId)) });
}

function keepUnchanged(held: ChatSnapshotResult, next: ChatSnapshotResult): ChatSnapshotResult {
  return {
    ...next,
    detail: isEqual(held.detail, next.detail) ? held.detail : next.detail,
    messages: keepEqualItems(held.messages, next.messages, ({ messageId }) => messageId),
    turns: keepEqualItems(held.turns, next.turns, ({ turnId }) => turnId),
    subAgentSessions: keepEqualItems(
      held.subAgentSessions ?? [],
      next.subAgentSessions ?? [],
      (child) => child.sessionId,
    ),
  };
}

function keepEqualItems<Item>(held: Item[], next: Item[], idOf: (item: Item) => string): Item[] {
  const heldById = new Map(held.map((item) => [idOf(item), item]));
  const kept = next.map((item) => {
    const known = heldById.get(idOf(item));
    return known && (known === item || isEqual(known, item)) ? known : item;
  });
  return kept.length === held.length && kept.every((item, index) => item === held[index]) ? held : kept;
}
