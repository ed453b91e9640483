import type { ApprovalBoundary } from "../state/ChatRuntimeState.ts";
import { isMessageOfTurn, messagePresentationTurnId } from "./messageTurns.ts";
import { stepIdOf, toolCallIdOf } from "./partIds.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

export interface Placement {
  messageIndex: number;
  partIndex: number;
}

/** A message that tells no turn counts only when it is the one such message that holds the call. */
export function findToolCallPart(
  messages: readonly UiMessage[],
  toolCallId: string,
  turnId: string | null,
): Placement | null {
  const candidates: Placement[] = [];
  for (const [messageIndex, message] of messages.entries()) {
    if (message.role !== "assistant") continue;
    for (const [partIndex, part] of message.parts.entries()) {
      if (part.type !== "tool-call") continue;
      const callId = toolCallIdOf(part);
      if (callId === toolCallId) {
        if (!turnId || isMessageOfTurn(message, turnId)) return { messageIndex, partIndex };
        if (!messagePresentationTurnId(message)) candidates.push({ messageIndex, partIndex });
      }
      if (turnId && callId && innerCallId(callId, turnId) === toolCallId) return { messageIndex, partIndex };
    }
  }
  return candidates.length === 1 ? (candidates[0] ?? null) : null;
}

/** The CALL of an id of the form TURN:tool:SEGMENT:CALL. */
function innerCallId(callId: string, turnId: string): string | undefined {
  const prefix = `${turnId}:tool:`;
  return callId.startsWith(prefix) ? /^[^:]+:(.*)$/s.exec(callId.slice(prefix.length))?.[1] : undefined;
}

/** The part that an approval follows. May replace a message of `messages` by a copy with a text split or added. */
export function locateApprovalBoundary(
  messages: UiMessage[],
  turnId: string | null,
  boundary: ApprovalBoundary,
  followingText?: string,
): Placement | null {
  if (!turnId) return null;
  switch (boundary.kind) {
    case "tool":
      return findToolCallPart(messages, boundary.id, turnId);
    case "thinking":
      return findThinkingPart(messages, boundary.id, turnId);
    case "text":
      return isolateText(messages, turnId, boundary, followingText);
  }
}

export function indexOfTurnMessage(messages: readonly UiMessage[], turnId: string): number {
  return messages.findIndex((message) => isAssistantOfTurn(message, turnId));
}

/** Changes the list, never the message in it. */
export function spliceParts(
  messages: UiMessage[],
  { messageIndex, partIndex }: Placement,
  removed: number,
  added: readonly UiMessagePart[],
): void {
  const message = messages[messageIndex];
  if (message) messages[messageIndex] = { ...message, parts: message.parts.toSpliced(partIndex, removed, ...added) };
}

function isAssistantOfTurn(message: UiMessage, turnId: string): boolean {
  return message.role === "assistant" && isMessageOfTurn(message, turnId);
}

function findThinkingPart(messages: readonly UiMessage[], stepId: string, turnId: string): Placement | null {
  for (const [messageIndex, message] of messages.entries()) {
    if (!isAssistantOfTurn(message, turnId)) continue;
    const partIndex = message.parts.findIndex((part) => part.type === "thinking" && stepIdOf(part) === stepId);
    if (partIndex >= 0) return { messageIndex, partIndex };
  }
  return null;
}

/** The message may have run the boundary's text together with the next one, or have lost it to the next one. */
function isolateText(
  messages: UiMessage[],
  turnId: string,
  { content, precedingToolCallId, textIndex }: Extract<ApprovalBoundary, { kind: "text" }>,
  followingText: string | undefined,
): Placement | null {
  const after = precedingToolCallId
    ? findToolCallPart(messages, precedingToolCallId, turnId)
    : { messageIndex: indexOfTurnMessage(messages, turnId), partIndex: -1 };
  if (!content || !after) return null;
  const texts = textsUpToNextCall(messages[after.messageIndex]?.parts ?? [], after.partIndex + 1);
  const text = texts[textIndex - 1];
  if (!text) return null;

  const { part, partIndex } = text;
  const placement = { messageIndex: after.messageIndex, partIndex };
  if (followingText === part.content && textIndex === texts.length) {
    spliceParts(messages, placement, 0, [{ type: "text", content }]);
    return placement;
  }
  if (!part.content.startsWith(content)) return null;
  const rest = part.content.slice(content.length);
  if (rest) {
    spliceParts(messages, placement, 1, [
      { ...part, content },
      { ...part, content: rest },
    ]);
  }
  return placement;
}

function textsUpToNextCall(parts: readonly UiMessagePart[], start: number) {
  const nextCall = parts.findIndex(({ type }, index) => index >= start && type === "tool-call");
  return parts
    .slice(start, nextCall < 0 ? undefined : nextCall)
    .flatMap((part, offset) => (part.type === "text" ? { part, partIndex: start + offset } : []));
}
