import { type PlanReview, readCustomEvent } from "@korvane/protocol";
import type { PlanReference } from "../../chat/planDocumentClient.ts";
import type { ChatTransport, SubscribeOptions } from "../../chat/runtime/transport/ChatTransport.ts";
import { acquireSessionSubscription } from "../../chat/runtime/transport/sessionSubscriptions.ts";

export type PlanTransport = Pick<ChatTransport, "onChatEvent" | "getSnapshot" | "sendSubscribe" | "sendUnsubscribe">;

/** Tells whether the plan may be edited, as its review stands now and at each change. Returns the way to stop. */
export function watchPlanEditability(
  transport: PlanTransport,
  { sessionId, sourceMessageId }: PlanReference,
  onChange: (isEditable: boolean) => void,
): () => void {
  let isSnapshotWanted = true;
  let isSubscriptionWanted = true;
  let release: (() => void) | undefined;

  function subscribe(cursor?: SubscribeOptions) {
    if (isSubscriptionWanted) release = acquireSessionSubscription(transport, sessionId, cursor);
  }

  function unsubscribe() {
    isSubscriptionWanted = false;
    release?.();
  }

  function follow(review: PlanReview | null | undefined) {
    const isEditable = isEditablePlanReview(review, sourceMessageId);
    if (!isEditable) unsubscribe();
    onChange(isEditable);
  }

  const stopListening = transport.onChatEvent((envelope) => {
    if (envelope.sessionId !== sessionId || envelope.event.type !== "CUSTOM") return;
    const custom = readCustomEvent(envelope.event);
    if (custom?.name !== "plan-review-updated") return;
    isSnapshotWanted = false;
    follow(custom.value.planReview);
  });

  if (!transport.getSnapshot) subscribe();
  transport.getSnapshot?.(sessionId, { turnLimit: 1 }).then(
    ({ detail, streamEpoch, atSeq }) => {
      if (isSnapshotWanted) follow(detail.planReview);
      subscribe({ streamEpoch, afterSeq: atSeq });
    },
    (error) => {
      console.error("[PlanTabHost] failed to read the plan review", { sessionId, error });
      subscribe();
    },
  );

  return () => {
    isSnapshotWanted = false;
    stopListening();
    unsubscribe();
  };
}

function isEditablePlanReview(review: PlanReview | null | undefined, sourceMessageId: string): boolean {
  return (
    review?.sourceMessageId === sourceMessageId &&
    review.state === "awaiting_decision" &&
    review.interaction.state === "pending" &&
    review.document?.writable === true
  );
}
