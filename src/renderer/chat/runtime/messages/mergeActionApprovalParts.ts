import { type ActionApprovalPart, mergeActionApproval } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

type LiveApprovals = ReadonlyMap<string, ActionApprovalPart>;

/** The messages with each approval in its newest form. Unchanged messages keep their identity. */
export function mergeActionApprovalParts(messages: readonly UiMessage[], live: LiveApprovals = new Map()): UiMessage[] {
  return messages.map((message) => {
    const parts = message.parts.map((part) => {
      const newer = part.type === "action-approval" && live.get(part.partId);
      if (!newer) return part;
      const newest = mergeActionApproval(part, newer);
      return isEqual(newest, part) ? part : newest;
    });
    return parts.every((part, index) => part === message.parts[index]) ? message : { ...message, parts };
  });
}

export function collectActionApprovals(messages: readonly UiMessage[], live?: LiveApprovals): ActionApprovalPart[] {
  return mergeActionApprovalParts(messages, live).flatMap(({ parts }) => parts.filter(isApproval));
}

function isApproval(part: UiMessagePart): part is ActionApprovalPart {
  return part.type === "action-approval";
}
