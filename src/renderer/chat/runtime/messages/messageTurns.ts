import { turnIdOfMessageId } from "@korvane/protocol";
import type { UiMessage } from "./UiMessage.ts";

/** A streamed message names no turn, but an assistant's id tells it. */
export function messagePresentationTurnId({ id, role, logicalTurnId, turnId }: UiMessage): string | null {
  return logicalTurnId || turnId || (role === "assistant" ? turnIdOfMessageId(id) : null);
}

export function isMessageOfTurn(message: UiMessage, turnId: string): boolean {
  return messagePresentationTurnId(message) === turnId || message.id.startsWith(`${turnId}:`);
}
