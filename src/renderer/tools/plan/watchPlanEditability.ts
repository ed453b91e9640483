/*
 * Derives from a session's plan review whether one plan may be edited and whether another has
 * taken its place, and reports both through callbacks. A snapshot gives the review as it stands,
 * and chat events give its changes; once an event has come, a late snapshot no longer counts. The
 * subscription starts after the snapshot, with its position as the cursor. `watchPlanEditability`
 * keeps following, while `findNewerPlan` looks once.
 */
import { type PlanReview, readCustomEvent } from "@korvane/protocol";
import type { PlanReference } from "../../chat/planDocumentClient.ts";
import type { ChatTransport, SubscribeOptions } from "../../chat/runtime/transport/ChatTransport.ts";
import { acquireSessionSubscription } from "../../chat/runtime/transport/sessionSubscriptions.ts";

export type PlanTransport = Pick<ChatTransport, "onChatEvent" | "getSnapshot" | "sendSubscribe" | "sendUnsubscribe">;

export interface PlanWatcher {
  setEditable(isEditable: boolean, hasNewer: boolean): void;
  /** The session's document holds a newer plan by now. */
  showReplaced(): void;
}

/** Tells whether the plan may be edited, as its review stands now and at each change. Returns the way to stop. */
export function watchPlanEditability(
  transport: PlanTransport,
  plan: PlanReference,
  { setEditable, showReplaced }: PlanWatcher,
): () => void {
  const { sessionId, sourceMessageId } = plan;
  let isSnapshotWanted = true;
  // Turns false for good when the review is over or the caller stops. That can happen while the
  // snapshot is still pending, before there is anything to release, and then `subscribe` must
  // acquire nothing.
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
    // A question about the plan may leave it to be edited again.
    if (!isEditable && review?.state !== "revising") unsubscribe();
    // For a plan from message "a" and a review of message "b" this reports `false, true`. The
    // listener stays on after `unsubscribe`, until the caller stops.
    setEditable(isEditable, isReplaced(plan, review));
  }

  const stopListening = transport.onChatEvent((envelope) => {
    if (envelope.sessionId !== sessionId || envelope.event.type !== "CUSTOM") return;
    const custom = readCustomEvent(envelope.event);
    if (custom?.name !== "plan-review-updated") return;
    isSnapshotWanted = false;
    follow(custom.value.planReview);
  });

  // Without snapshots there is no cursor to wait for, and the optional chain below does nothing at
  // all.
  if (!transport.getSnapshot) subscribe();
  transport.getSnapshot?.(sessionId, { turnLimit: 1 }).then(
    ({ detail, streamEpoch, atSeq }) => {
      if (isSnapshotWanted) follow(detail.planReview);
      // Only the snapshot leads here, after `follow` has set the editability. A replacement that
      // arrives as an event just sets `hasNewer` and leaves the text in the tab.
      if (isSnapshotWanted && isReplaced(plan, detail.planReview)) showReplaced();
      subscribe({ streamEpoch, afterSeq: atSeq });
    },
    (error) => {
      console.error("[PlanTabHost] failed to read the plan review", { sessionId, error });
      // Changes must still arrive after a failed snapshot. Until one does, the editability stays
      // as the watcher had it.
      subscribe();
    },
  );

  return () => {
    isSnapshotWanted = false;
    stopListening();
    unsubscribe();
  };
}

/** For a plan that can't be edited any more, and so can only have been replaced. Returns the way to stop. */
export function findNewerPlan(transport: PlanTransport, plan: PlanReference, showReplaced: () => void): () => void {
  // A request under way isn't cancelled, so its answer is ignored once the caller has stopped.
  let isWanted = true;
  transport.getSnapshot?.(plan.sessionId, { turnLimit: 1 }).then(
    ({ detail }) => isWanted && isReplaced(plan, detail.planReview) && showReplaced(),
    (error) => console.error("[PlanTabHost] failed to read the plan review", { sessionId: plan.sessionId, error }),
  );
  return () => {
    isWanted = false;
  };
}

function isReplaced({ sourceMessageId }: PlanReference, review: PlanReview | null | undefined): boolean {
  // No review means that no other plan is known, which doesn't count as replaced.
  return Boolean(review && review.sourceMessageId !== sourceMessageId);
}

function isEditablePlanReview(review: PlanReview | null | undefined, sourceMessageId: string): boolean {
  // Each condition must hold, and a missing review or document gives false.
  return (
    review?.sourceMessageId === sourceMessageId &&
    review.state === "awaiting_decision" &&
    review.interaction.state === "pending" &&
    review.document?.writable === true
  );
}
