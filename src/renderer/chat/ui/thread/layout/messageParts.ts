/*
 * Small questions about messages and their parts, which the layout steps share so that they agree
 * on what is silent, blank or a tool's. None of them changes what it is given.
 */
import { turnIdOfMessageId } from "@korvane/protocol";
import type { UiMessage, UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import { isSilentTool } from "../../tool-lines/catalog/silentTools.ts";

export const SPAWN_TOOL = "spawn_agent";
export const ACTION_TOOL = "tool_action";

/** A streamed message names no turn, but an assistant's id tells it. */
export function getMessageTurnId({ id, role, turnId }: UiMessage): string | null {
  if (turnId) return turnId;
  if (role !== "assistant") return null;
  // The second pattern reads the turn from the id of split reasoning: "t1:reasoning:1" gives "t1".
  // An id that fits neither way gives null.
  return turnIdOfMessageId(id) ?? /^(.+):reasoning:/s.exec(id)?.[1] ?? null;
}

/** Of a call or a result. */
export function toolNameOf(part: UiMessagePart): string | undefined {
  return part.type === "tool-call" || part.type === "tool-result" ? part.toolName : undefined;
}

/** Of a call or a result. */
export function callIdOf(part: UiMessagePart): string | undefined {
  return part.type === "tool-call" || part.type === "tool-result" ? part.toolCallId : undefined;
}

export function isStatePart({ type }: UiMessagePart): boolean {
  return type === "context-compaction" || type === "STATE_DELTA" || type === "state-delta";
}

export function isSilentPart(part: UiMessagePart): boolean {
  return isStatePart(part) || isSilentTool(toolNameOf(part));
}

export function isBlankText(part: UiMessagePart): boolean {
  // Other kinds of part are not blank, even when they show nothing.
  return part.type === "text" && !/\S/.test(part.content);
}

export function hasContent({ parts }: UiMessage): boolean {
  // A message without parts has no content, since every() holds for an empty list. One tool call
  // or piece of reasoning is enough to have some.
  return !parts.every(isBlankText);
}

export function textsOf({ parts }: UiMessage): string[] {
  return parts.filter((part) => part.type === "text").map(({ content }) => content);
}

/** The very same message when `change` leaves every part as it is. */
export function withChangedParts(
  message: UiMessage,
  change: (part: UiMessagePart, index: number) => UiMessagePart | UiMessagePart[],
): UiMessage {
  const parts = message.parts.flatMap(change);
  // The length alone wouldn't tell, as a part may be replaced one for one. Callers rely on
  // `change` handing back the same part object when it has nothing to do.
  const isSame = parts.length === message.parts.length && parts.every((part, index) => part === message.parts[index]);
  return isSame ? message : { ...message, parts };
}
