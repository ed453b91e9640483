import type { ChatMessagePart } from "@korvane/protocol";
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
  if (failed.status !== "failed" || !work.some(({ type }) => type === "tool-call")) return undefined;

  // The words that were cut off after the last call will be said anew.
  const answers = store.messages.ofTurns([failed]).filter(({ role }) => role === "assistant");
  const lastWork = answers.findLastIndex(({ parts }) => parts.some(isWork));
  for (const { messageId, parts } of answers.slice(Math.max(0, lastWork))) {
    store.messages.keepParts(messageId, parts.findLastIndex(isWork) + 1);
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

const isWork = ({ type }: ChatMessagePart) => type !== "text" && type !== "thinking";
