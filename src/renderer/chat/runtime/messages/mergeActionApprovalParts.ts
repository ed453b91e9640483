import { type ActionApprovalPart, mergeActionApproval, readActionApprovalPart } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { ActionApprovalEntry } from "../state/ChatRuntimeState.ts";
import {
  findToolCallPart,
  indexOfTurnMessage,
  locateApprovalBoundary,
  type Placement,
  spliceParts,
} from "./approvalPlacement.ts";
import { isMessageOfTurn } from "./messageTurns.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

type LiveApprovals = ReadonlyMap<string, ActionApprovalEntry>;

/** The approvals of one waiting in one turn, by card. The first one's entry says where they all go. */
interface ApprovalGroup extends ActionApprovalEntry {
  approvals: ActionApprovalPart[];
}

/** The messages with each approval once, in its newest form and in its place. Unchanged messages keep their identity. */
export function mergeActionApprovalParts(
  messages: readonly UiMessage[],
  liveApprovals: LiveApprovals = new Map(),
): UiMessage[] {
  const unplaced = newestVersions(messages, liveApprovals);
  const merged = messages.map((message) => takeShownApprovals(message, unplaced));
  const liveOnly = [...liveApprovals.values()].filter(({ approval }) => unplaced.has(approval.partId));
  const homeless = groupByWaiting(liveOnly).filter((group) => !placeGroup(merged, group));
  return [...merged, ...messagesOfTheirOwn(homeless)];
}

export function collectActionApprovals(
  messages: readonly UiMessage[],
  liveApprovals?: LiveApprovals,
): ActionApprovalPart[] {
  return mergeActionApprovalParts(messages, liveApprovals).flatMap(({ parts }) => parts.filter(isApproval));
}

function isApproval(part: UiMessagePart): part is ActionApprovalPart {
  return part.type === "action-approval" && readActionApprovalPart(part) !== null;
}

function newestVersions(messages: readonly UiMessage[], liveApprovals: LiveApprovals) {
  const shown = messages.flatMap(({ parts }) => parts.filter(isApproval));
  const live = [...liveApprovals.values()].map(({ approval }) => approval).filter(isApproval);
  const byPartId = new Map<string, ActionApprovalPart>();
  for (const approval of [...shown, ...live]) {
    byPartId.set(approval.partId, mergeActionApproval(byPartId.get(approval.partId), approval));
  }
  return byPartId;
}

/** Brings the message's approvals up to date and strikes them from `unplaced`; one struck earlier is dropped. */
function takeShownApprovals(message: UiMessage, unplaced: Map<string, ActionApprovalPart>): UiMessage {
  if (!message.parts.some(({ type }) => type === "action-approval")) return message;
  const parts = message.parts.flatMap((part): UiMessagePart | [] => {
    if (!isApproval(part)) return part;
    const newest = unplaced.get(part.partId);
    unplaced.delete(part.partId);
    if (!newest) return [];
    return isEqual(newest, part) ? part : newest;
  });
  return message.parts.every((part, index) => part === parts[index]) ? message : { ...message, parts };
}

function groupByWaiting(entries: ActionApprovalEntry[]): ApprovalGroup[] {
  const groups = new Map<string, ActionApprovalEntry[]>();
  for (const entry of entries) {
    const key = JSON.stringify([entry.presentationTurnId, entry.approval.waitingId]);
    groups.set(key, [...(groups.get(key) ?? []), entry]);
  }
  return [...groups.values()].flatMap((group) => {
    const [first] = group.sort((one, other) => one.approval.preview.index - other.approval.preview.index);
    return first ? { ...first, approvals: group.map(({ approval }) => approval) } : [];
  });
}

/** False when no message takes the group. */
function placeGroup(messages: UiMessage[], group: ApprovalGroup): boolean {
  if (placeBesideSiblings(messages, group)) return true;
  const { presentationTurnId: turnId, boundary, followingText } = group;
  const anchor =
    (boundary && locateApprovalBoundary(messages, turnId, boundary, followingText)) ??
    lastCallOf(messages, group) ??
    endOfTurnMessage(messages, turnId);
  if (anchor) spliceParts(messages, { ...anchor, partIndex: anchor.partIndex + 1 }, 0, group.approvals);
  return anchor !== null;
}

function placeBesideSiblings(messages: UiMessage[], group: ApprovalGroup): boolean {
  const turnId = group.presentationTurnId;
  const isSibling = (part: UiMessagePart): part is ActionApprovalPart =>
    isApproval(part) && part.waitingId === group.approval.waitingId;
  const messageIndex = messages.findLastIndex(
    (message) => (!turnId || isMessageOfTurn(message, turnId)) && message.parts.some(isSibling),
  );
  if (messageIndex < 0) return false;
  for (const approval of group.approvals) {
    const parts = messages[messageIndex]?.parts ?? [];
    const laterCard = parts.findIndex((part) => isSibling(part) && part.preview.index > approval.preview.index);
    const partIndex = laterCard < 0 ? parts.findLastIndex(isSibling) + 1 : laterCard;
    spliceParts(messages, { messageIndex, partIndex }, 0, [approval]);
  }
  return true;
}

function lastCallOf(messages: UiMessage[], { approvals, presentationTurnId }: ApprovalGroup): Placement | undefined {
  return approvals
    .flatMap(({ toolCallId }) => findToolCallPart(messages, toolCallId, presentationTurnId) ?? [])
    .sort((one, other) => one.messageIndex - other.messageIndex || one.partIndex - other.partIndex)
    .at(-1);
}

function endOfTurnMessage(messages: UiMessage[], turnId: string | null): Placement | null {
  const messageIndex = turnId ? indexOfTurnMessage(messages, turnId) : -1;
  const message = messages[messageIndex];
  return message ? { messageIndex, partIndex: message.parts.length - 1 } : null;
}

function messagesOfTheirOwn(groups: ApprovalGroup[]): Iterable<UiMessage> {
  const byId = new Map<string, UiMessage>();
  for (const { approval, approvals, presentationTurnId } of groups) {
    const turnId = presentationTurnId ?? approval.detailRef?.turnId;
    const id = `action-approvals:${turnId ?? approval.toolCallId}`;
    const message = byId.get(id) ?? {
      id,
      role: "assistant",
      ...(turnId && { turnId }),
      createdAt: new Date(approval.requestedAt),
      parts: [],
    };
    byId.set(id, { ...message, parts: [...message.parts, ...approvals] });
  }
  return byId.values();
}
