/*
 * Builds one ChatSendController for the life of the component and hands its operations to the
 * view. The controller is given a getter over a ref, through which it can reach the transport,
 * chat, model and runtime of the latest render. One effect attaches it to the runtime, another
 * reports the user messages that the snapshot holds, and the payloads that the snapshot still
 * lacks come back as payloadMap.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useEffect, useMemo, useState } from "react";
import { translate } from "../../../i18n/i18n.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { deriveDecidedApprovalAnswers } from "../messages/decidedApprovals.ts";
import { collectActionApprovals } from "../messages/mergeActionApprovalParts.ts";
import { invalidateSnapshot } from "../queries/useChatSnapshot.ts";
import type { ChatSendPayload } from "../requests/ChatSendPayload.ts";
import { ChatSendController, type SendSurroundings } from "./ChatSendController.ts";
import type { ChatSessionContext } from "./useChatConnection.ts";

type Inputs = Pick<SendSurroundings, "transport" | "chat" | "model" | "telemetry"> & {
  context: ChatSessionContext;
  sessionId: string | null;
};

/** The operations never change their identity. `payloadMap` holds what the snapshot doesn't, by message id. */
export function useChatSendController({ transport, chat, model, telemetry, context, sessionId }: Inputs) {
  const { runtime, pendingRequestRef: outbox, snapshotMessages, snapshotMessageIds } = context;
  const queryClient = useQueryClient();
  const surroundings = useLatest<SendSurroundings>({
    transport,
    chat,
    runtime,
    outbox,
    model,
    telemetry,
    // Without an approval card the answers pass through unchanged. Otherwise the runtime's
    // approvals are read at the time of the call, so a decision made since the last render still
    // counts.
    resolveWaitingAnswers(waitingId, answers, cards) {
      if (!cards.some(({ kind }) => kind === "approval")) return answers;
      const { actionApprovalsByPartId } = runtime.getSnapshot().state;
      const approvals = collectActionApprovals([...snapshotMessages, ...chat.messages], actionApprovalsByPartId);
      return deriveDecidedApprovalAnswers(waitingId, cards, answers, approvals);
    },
    refreshSnapshot: (id) => void invalidateSnapshot(queryClient, id),
    tellOfFailure: () => void toast.warning(translate("somethingWentWrong")),
  });
  // The initializer runs once, so it passes a getter: the object itself would tie the controller
  // to the first render.
  const [controller] = useState(() => new ChatSendController(() => surroundings.current));
  useEffect(() => controller.attach(runtime), [controller, runtime]);
  useEffect(() => {
    if (sessionId) controller.reportConfirmedPayloads(sessionId, snapshotMessageIds);
  }, [controller, sessionId, snapshotMessageIds]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the outbox changes in place, with each new request
  const payloadMap = useMemo(
    (): ReadonlyMap<string, ChatSendPayload> =>
      new Map([...outbox.unconfirmed].filter(([id]) => !snapshotMessageIds.has(id))),
    [outbox, outbox.current, snapshotMessageIds],
  );
  // The operations are taken off the instance, so they must work without being called as its
  // methods.
  const { send, stop, retry, sendWaitingAnswer } = controller;
  return { send, stop, retry, sendWaitingAnswer, payloadMap };
}
