import type { ActionApprovalPart } from "@korvane/protocol";
import type { ApprovalBoundary } from "../state/ChatRuntimeState.ts";
import { locateApprovalBoundary } from "./approvalPlacement.ts";
import { mergeActionApprovalParts } from "./mergeActionApprovalParts.ts";
import { stepIdOf, toolCallIdOf } from "./partIds.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

type Parts = readonly UiMessagePart[];

/** The live message with the stored one's approvals, each beside the neighbour that it has there. */
export function placeApprovalPartsAsInSnapshot(
  message: UiMessage,
  stored: UiMessage,
  approvals: readonly ActionApprovalPart[],
): UiMessage {
  const turnId = stored.logicalTurnId ?? /^(.+):assistant$/s.exec(stored.id)?.[1] ?? stored.turnId ?? null;
  const entries = new Map(approvals.map((approval) => [approval.partId, { approval, presentationTurnId: turnId }]));
  let parts: Parts = mergeActionApprovalParts([message], entries).flatMap((merged) => merged.parts);

  for (const [index, approval] of stored.parts.entries()) {
    if (approval.type !== "action-approval") continue;
    let previous = findUniqueMatchingPart(parts, stored.parts[index - 1]);
    const boundary = previous ? undefined : textBoundaryBefore(stored.parts, index);
    if (boundary) {
      // The live message may have run that text together with the next one.
      const alone = [{ ...message, parts }];
      const placement = locateApprovalBoundary(alone, turnId, boundary);
      parts = alone[0]?.parts ?? parts;
      previous = placement ? parts[placement.partIndex] : undefined;
    }
    const next = findUniqueMatchingPart(parts, stored.parts[index + 1]);
    parts = moveBeside(parts, findUniqueMatchingPart(parts, approval), previous, next);
  }
  const isUnchanged = parts.length === message.parts.length && parts.every((part, at) => part === message.parts[at]);
  return isUnchanged ? message : { ...message, parts };
}

/** Several matches are as good as none. */
function findUniqueMatchingPart(parts: Parts, wanted: UiMessagePart | undefined): UiMessagePart | undefined {
  const matches = wanted ? parts.filter((part) => isSamePart(part, wanted)) : [];
  return matches.length === 1 ? matches[0] : undefined;
}

function isSamePart(one: UiMessagePart, other: UiMessagePart): boolean {
  const agree = (id: string | undefined, otherId: string | undefined) => Boolean(id) && id === otherId;
  if (one.type !== other.type) return false;
  if ("partId" in one && "partId" in other && agree(one.partId, other.partId)) return true;
  if (one.type === "tool-call" && other.type === "tool-call") return agree(toolCallIdOf(one), toolCallIdOf(other));
  if (one.type === "tool-result" && other.type === "tool-result") return agree(one.toolCallId, other.toolCallId);
  if (one.type === "thinking" && other.type === "thinking") return agree(stepIdOf(one), stepIdOf(other));
  return one.type === "text" && other.type === "text" && agree(one.content, other.content);
}

function textBoundaryBefore(parts: Parts, index: number): ApprovalBoundary | undefined {
  const text = parts[index - 1];
  if (text?.type !== "text" || !text.content) return undefined;
  const callIndex = parts.findLastIndex(({ type }, at) => at < index && type === "tool-call");
  const call = parts[callIndex];
  return {
    kind: "text",
    content: text.content,
    precedingToolCallId: (call?.type === "tool-call" && toolCallIdOf(call)) || null,
    textIndex: parts.slice(callIndex + 1, index).filter(({ type }) => type === "text").length,
  };
}

function moveBeside(parts: Parts, moved?: UiMessagePart, previous?: UiMessagePart, next?: UiMessagePart): Parts {
  const neighbour = previous ?? next;
  if (!moved || !neighbour) return parts;
  const others = parts.filter((part) => part !== moved);
  return others.toSpliced(others.indexOf(neighbour) + (previous ? 1 : 0), 0, moved);
}
