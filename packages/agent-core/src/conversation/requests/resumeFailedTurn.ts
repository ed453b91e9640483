import type { ChatMessage } from "@korvane/protocol";
import type { Turn } from "../../ground/store/Turn.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { markRunning, type TurnOrder } from "./openTurn.ts";

/**
 * Lets a failed turn go on after the last call that it has finished: what is done is not to be done twice. Undefined
 * for one that has done nothing yet. It goes on under a new id, since the pages drop the events of one that has ended.
 */
export function resumeFailedTurn(services: TurnServices, failed: Turn, order: TurnOrder): Turn | undefined {
  const { store, surroundings } = services;
  const turns = store.turns.logicalTurnOf(failed);
  const work = store.messages.ofTurns(turns).flatMap(({ parts }) => parts);
  const calls = work.flatMap((part) => (part.type === "tool-call" ? part : []));
  if (failed.status !== "failed" || calls.length === 0) return undefined;

  for (const message of store.messages.ofTurns([failed])) {
    if (message.role === "assistant") store.messages.keepParts(message.messageId, finishedPartsOf(message, calls));
  }
  const id = surroundings.newId();
  const runStartedAt = surroundings.timestamp();
  store.renameTurn(failed, id);
  const renamed = store.turns.find(id) ?? failed;
  const ended = { endedAt: null, error: null, finalAssistantMessageId: null };
  const turn = store.turns.save({ ...renamed, ...ended, ...order, runStartedAt, status: "running" }, runStartedAt);
  markRunning(services, turn);
  return turn;
}

/** Without the words that were cut off after the last call: they will be said anew. */
function finishedPartsOf({ parts }: ChatMessage, calls: { startedAt?: string }[]): number {
  const lastWork = parts.findLastIndex(({ type }) => type !== "text" && type !== "thinking");
  if (lastWork >= 0) return lastWork + 1;
  // A long remark stands in the answer, although calls followed it.
  const lastCallAt = calls.at(-1)?.startedAt ?? "";
  return parts.findLastIndex((part) => part.type === "text" && (part.startedAt ?? "") <= lastCallAt) + 1;
}
