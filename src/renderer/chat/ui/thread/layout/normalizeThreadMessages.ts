/*
 * Prepares stored and streamed messages for the layout, in a fixed order of steps. Approvals are
 * merged in first, then calls are marked from their results and questions get their answers; after
 * that, hidden messages are dropped and split reasoning is joined. Each marking step collects call
 * ids over all messages before it changes any, as a call and its result may stand in different
 * messages.
 */
import { asRecord } from "#shared/looseRecords.ts";
import { mergeActionApprovalParts } from "../../../runtime/messages/mergeActionApprovalParts.ts";
import type { UiMessage, UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import type { ChatRuntimeState } from "../../../runtime/state/ChatRuntimeState.ts";
import { normalizeToolName } from "../../../runtime/tools/toolNames.ts";
import { wasCutOff } from "../../../runtime/tools/toolStatus.ts";
import { attachWaitingAnswers, type LocalWaitings } from "./attachWaitingAnswers.ts";
import { mergeThinkingMessages } from "./mergeThinkingMessages.ts";
import { ACTION_TOOL, callIdOf, hasContent, toolNameOf, withChangedParts } from "./messageParts.ts";

/** What this window has heard or said, and the stored messages may not hold yet. */
export interface LocalKnowledge extends LocalWaitings {
  actionApprovalsByPartId?: ChatRuntimeState["actionApprovalsByPartId"];
}

/** The messages as they are shown. One that no step changes stays the same object. */
export function normalizeThreadMessages(messages: readonly UiMessage[], local: LocalKnowledge = {}): UiMessage[] {
  const withApprovals = mergeActionApprovalParts(messages, local.actionApprovalsByPartId);
  const withAnswers = attachWaitingAnswers(markCutOffCalls(markCancelledToolActions(withApprovals)), local);
  // Filtering must wait until here: tool messages are dropped, and the marks and answers above are
  // read from their results. Joining comes last, so that dropped messages don't keep reasoning
  // apart.
  return mergeThinkingMessages(withAnswers.filter(isVisibleThreadMessage));
}

function isVisibleThreadMessage(message: UiMessage): boolean {
  // Assistant messages stay even when empty. Blank user messages and all other roles go.
  return message.role === "assistant" || (message.role === "user" && hasContent(message));
}

/** An operation that was never carried out says so in its result only. */
function markCancelledToolActions(messages: readonly UiMessage[]): readonly UiMessage[] {
  const cancelledIds = new Set(messages.flatMap(({ parts }) => parts.filter(tellsOfCancelledAction).map(callIdOf)));
  // With nothing to mark, the same list goes on, without a walk through every part.
  if (cancelledIds.size === 0) return messages;
  // A call already marked as cancelled is handed back as it is, so its message isn't copied for
  // nothing.
  return messages.map((message) =>
    withChangedParts(message, (part) =>
      part.type === "tool-call" && part.status !== "cancelled" && isAction(part) && cancelledIds.has(callIdOf(part))
        ? { ...part, status: "cancelled" }
        : part,
    ),
  );
}

/** That a call was stopped at work, its result says, too. */
function markCutOffCalls(messages: readonly UiMessage[]): readonly UiMessage[] {
  // Results of any tool count here, whereas the step above looks at operations alone.
  const results = messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool-result"));
  const cutOffIds = new Set(results.filter(({ output }) => wasCutOff(output)).map(callIdOf));
  if (cutOffIds.size === 0) return messages;
  return messages.map((message) =>
    withChangedParts(message, (part) =>
      part.type === "tool-call" && cutOffIds.has(callIdOf(part)) ? { ...part, isCutOff: true } : part,
    ),
  );
}

function tellsOfCancelledAction(part: UiMessagePart): boolean {
  return (
    part.type === "tool-result" &&
    isAction(part) &&
    asRecord(asRecord(part.output).data).toolExecutionStatus === "cancelled"
  );
}

function isAction(part: UiMessagePart): boolean {
  return normalizeToolName(toolNameOf(part) ?? "") === ACTION_TOOL;
}
