import type { ChatRequestMessage } from "@korvane/protocol";
import type { PendingChatRequest } from "./ChatSendPayload.ts";

export function buildChatRequest({
  requestId,
  sessionId,
  payload,
}: PendingChatRequest & { sessionId?: string | null }): ChatRequestMessage {
  const modelRef = payload.modelRef?.trim();
  if (!modelRef) throw new Error("A model must be selected before sending a chat request");
  const { clientMessageId, sessionMode, authorizationPreference, requestedMode, requestKind } = payload;
  const { references, requestedSkills, waitingId, waitingVersion, answers, regenerateFromTurnId, biDashboard } =
    payload;
  const regenerates = requestKind === "regenerate";
  const answersWaiting = requestKind === "clarification_response" || requestKind === "approval_response";
  const opensSession = !sessionId && (requestKind ?? "user_message") === "user_message";
  return {
    type: "chat-request",
    requestId,
    ...(clientMessageId && { clientMessageId }),
    ...(sessionId && { sessionId }),
    ...(sessionMode && { sessionMode }),
    ...(opensSession && authorizationPreference && { authorizationPreference }),
    ...(requestedMode && { requestedMode }),
    modelRef,
    modelDisplayName: payload.modelDisplayName?.trim() || modelRef,
    ...(requestKind && { requestKind }),
    input: regenerates || answersWaiting ? null : payload.text || null,
    ...(payload.isPasted && { isPasted: true }),
    data: payload.data,
    ...(!regenerates && references?.length ? { references } : {}),
    ...(!regenerates && requestedSkills?.length ? { requestedSkills } : {}),
    ...(waitingId && { waitingId }),
    ...(waitingId && waitingVersion !== undefined && { waitingVersion }),
    ...(answers?.length ? { answers } : {}),
    ...(regenerates && regenerateFromTurnId && { regenerateFromTurnId }),
    ...(biDashboard && { biDashboard }),
  };
}
