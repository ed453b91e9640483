import type { Turn } from "../../ground/store/Turn.ts";
import { ChatRefusal, modelRefusal } from "../chat/ChatRefusal.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { writableSession } from "./admitRequest.ts";
import { openTurn } from "./openTurn.ts";

/**
 * Stores the turn that goes on where an interrupted one was cut off, or throws a refusal. Call it in a transaction.
 * It is a turn of its own, since the pages drop the events of one that has ended.
 */
export function admitResumption(services: TurnServices, sessionId: string): Turn {
  const { store, catalog } = services;
  const session = writableSession(services, sessionId);
  const last = store.turns.latestOf(sessionId);
  if (session.status !== "interrupted" || last?.status !== "interrupted") {
    throw new ChatRefusal("SESSION_NOT_INTERRUPTED", "Only an interrupted session can be resumed");
  }
  const { logicalTurnId, mode, userMessageId, plan } = last;
  const modelRef = session.modelRef ?? last.modelRef;
  if (!catalog.isAvailable(modelRef)) {
    throw modelRefusal(store, modelRef);
  }
  const requestId = `resume:${last.id}`;
  return openTurn(services, sessionId, { requestId, modelRef, logicalTurnId, mode, userMessageId, plan });
}
