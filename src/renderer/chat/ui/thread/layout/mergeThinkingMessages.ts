/*
 * Walks the messages once and keeps the last piece of reasoning open, so that a later piece of the
 * same turn can join it. Silent messages of that turn, or of none, leave it open; anything else
 * closes it.
 */
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import { getMessageTurnId, hasContent, isBlankText, isSilentPart } from "./messageParts.ts";

/** Reasoning that came as several messages, with nothing to see between them, becomes one. */
export function mergeThinkingMessages(messages: readonly UiMessage[]): UiMessage[] {
  const merged: UiMessage[] = [];
  /** Where the reasoning stands that the next piece would join. */
  let open: { index: number; message: UiMessage; turnId: string | null } | undefined;
  for (const message of messages) {
    const turnId = getMessageTurnId(message);
    if (!isThinkingOnly(message)) {
      if (open && !(isSilentOnly(message) && (turnId === null || turnId === open.turnId))) open = undefined;
      merged.push(message);
    } else if (open?.turnId === turnId) {
      // Takes what came in between out of the list and into the reasoning, in its order and
      // without blank texts. The open index stays right, as nothing before it moves.
      const between = merged.splice(open.index + 1).flatMap(({ parts }) => parts.filter((part) => !isBlankText(part)));
      open.message = { ...open.message, parts: [...open.message.parts, ...between, ...message.parts] };
      merged[open.index] = open.message;
    } else {
      open = { index: merged.length, message, turnId };
      merged.push(message);
    }
  }
  return merged;
}

function isThinkingOnly({ parts }: UiMessage): boolean {
  return (
    parts.some(({ type }) => type === "thinking") &&
    parts.every((part) => part.type === "thinking" || isSilentPart(part))
  );
}

function isSilentOnly(message: UiMessage): boolean {
  // An assistant's message without parts counts as silent, too.
  return message.role === "assistant" && (!hasContent(message) || message.parts.every(isSilentPart));
}
