import type { ActionApprovalPart } from "@korvane/protocol";
import type { UiMessage, UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import type { LiveArtifact, TurnFinalization } from "../../runtime/state/ChatRuntimeState.ts";

export const text = (content: string): UiMessagePart => ({ type: "text", content });
export const thinking = (content: string, durationMs?: number): UiMessagePart => ({
  type: "thinking",
  content,
  durationMs,
});

export function call(
  toolCallId: string,
  toolName: string,
  args: object = {},
  state = "output-available",
): UiMessagePart {
  return { type: "tool-call", toolCallId, toolName, arguments: JSON.stringify(args), state };
}

export function result(toolCallId: string, toolName: string, output: object = {}): UiMessagePart {
  return { type: "tool-result", toolCallId, toolName, output };
}

export function asked(turnId: string, ...parts: UiMessagePart[]): UiMessage {
  return { id: `msg_${turnId}`, turnId, role: "user", parts: parts.length > 0 ? parts : [text(`Wish ${turnId}`)] };
}

/** Like a streamed message, it tells its turn by its id alone: "t1:assistant", "t1:final". */
export const said = (id: string, ...parts: UiMessagePart[]): UiMessage => ({ id, role: "assistant", parts });

/** Each of the turns was completed, with "TURN:final" as its answer. */
export function finalized(...turnIds: string[]): Map<string, TurnFinalization> {
  return new Map(turnIds.map((id) => [id, { finalAssistantMessageId: `${id}:final`, status: "completed" }]));
}

export function artifact(fileName: string, status: LiveArtifact["status"] = "ready"): LiveArtifact {
  const unknown = { mimeType: null, sizeBytes: null, errorMessage: null, downloadUrl: null };
  return { artifactId: fileName, fileName, filePath: `/out/${fileName}`, status, ...unknown };
}

export function approval(
  toolCallId: string,
  authorizationStatus: ActionApprovalPart["authorizationStatus"],
): ActionApprovalPart {
  const content = [{ targetObj: { targetObjName: "Steel flasks" } }];
  return {
    type: "action-approval",
    partId: `approval:${toolCallId}`,
    cardId: "card",
    toolCallId,
    waitingId: "w",
    executionId: null,
    version: 1,
    preview: {
      id: "card",
      index: 0,
      totalCount: 1,
      kind: "approval",
      title: "Ads",
      prompt: "Raise the budget?",
      content,
    },
    authorizationStatus,
    authorizationReported: true,
    toolExecutionStatus: "succeeded",
    detailRef: null,
    requestedAt: "2026-01-01T00:00:00Z",
    decidedAt: null,
  };
}
