import { randomUUID } from "node:crypto";
import type { ChatEventMessage, ChatRequestMessage, WaitingAnswer } from "@korvane/protocol";

/** What a user may type first to see each scenario, but for "slow", which takes a minute. */
export const SCENARIO_WORDS =
  "hello ask approve plan files agents todo fail retry compact alert remember cron skill board browse mcp".split(" ");

/** Each has a request id of its own. */
export function chatRequest(input: string | null, fields: Partial<ChatRequestMessage> = {}): ChatRequestMessage {
  const requestId = `req_${randomUUID()}`;
  return {
    type: "chat-request",
    requestId,
    modelRef: "auto",
    modelDisplayName: "Auto",
    input,
    data: {},
    ...fields,
  };
}

/** The scripted model follows every completed turn with recommendations. */
export function isLastWord({ event }: ChatEventMessage): boolean {
  if (event.type === "TURN_FINALIZED") return event.status !== "completed";
  return event.type === "SESSION_RECOMMENDATION_READY" || event.type === "WAITING_REQUESTED";
}

export function answerFieldsFor({ event, sessionId }: ChatEventMessage): Partial<ChatRequestMessage> {
  if (event.type !== "WAITING_REQUESTED") throw new Error(`${event.type} asks nothing`);
  const requestKind = event.cards[0]?.kind === "approval" ? "approval_response" : "clarification_response";
  return { sessionId, requestKind, waitingId: event.waitingId, waitingVersion: event.version };
}

/** Allows the first operation and rejects the rest; takes each question's first option, or writes a few words. */
export function usualAnswersTo({ event }: ChatEventMessage): WaitingAnswer[] {
  return (event.type === "WAITING_REQUESTED" ? event.cards : []).map(({ id: cardId, kind, index, options }) => {
    if (kind === "approval") return { cardId, actionId: index === 0 ? "allow_once" : "reject" };
    return options?.[0] ? { cardId, selectedOptionIds: [options[0].id] } : { cardId, freeText: "Nothing else" };
  });
}

/** The request with which a plugin's page starts an install, an update or a new authorization. */
export const pluginSetupRequest = (skillId: string, prompt: string): ChatRequestMessage =>
  chatRequest(`/${skillId} ${prompt}`, {
    sessionMode: "plugin_install",
    requestedSkills: [{ id: skillId, skillId, order: 1 }],
  });
