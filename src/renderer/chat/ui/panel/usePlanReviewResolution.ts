/*
 * Carries the user's decision on a plan review to the agent and shows its effect before the agent
 * confirms it. `decide` notes the request in a ref, hides the card through shared surface state
 * and, unless it is a dismissal, puts a message into the thread and claims its run before calling
 * the transport. If that fails, message, claim and hidden card are undone and the error goes on to
 * the caller. The ref outlasts a failure, so that a retry finds its request, and an effect clears
 * it once the review key changes.
 */
import {
  buildPlanReviewRequest,
  isSamePlanReviewAction,
  type PlanReview,
  type PlanReviewResolveRequest,
  planReviewRequestId,
} from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useRef } from "react";
import { translate } from "../../../i18n/i18n.ts";
import { saveOpenDrafts } from "../../../shell/drafts/openDrafts.ts";
import { planDocumentClient } from "../../planDocumentClient.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { initialPlanReviewSurfaceState, usePlanReviewSurfaceState } from "../../runtime/ChatRuntimeProvider.tsx";
import type { UiMessage } from "../../runtime/messages/UiMessage.ts";
import { invalidateSnapshot } from "../../runtime/queries/useChatSnapshot.ts";
import type { Chat } from "../../runtime/session/ChatClientProvider.tsx";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import type { PlanReviewDecision } from "../cards/PlanDecisionCard.tsx";
import { isPlanDecisionPending } from "../thread/layout/ThreadState.ts";

/** A decision, from the click until its review has gone. Trying it again sends the very same request. */
interface PlanReviewResolution {
  reviewKey: string;
  request: PlanReviewResolveRequest;
  endsPlanMode: boolean;
}

interface PlanReviewInputs {
  sessionId: string | null;
  planReview: PlanReview | null;
  chat: Chat;
  context: ChatSessionContext;
  onPlanModeEnded(): void;
}

/** A decision shows as taken at once: its card goes and its message stands in the thread. A failure takes that back. */
export function usePlanReviewResolution(inputs: PlanReviewInputs) {
  const { sessionId, planReview, chat, context } = inputs;
  const resolutionRef = useRef<PlanReviewResolution>(null);
  const transport = useChatTransport();
  const queryClient = useQueryClient();
  const [anySurface, setSurface] = usePlanReviewSurfaceState();
  // The surface state is shared between sessions, so what another session has left there is
  // ignored.
  const surface = anySurface.sessionId === sessionId ? anySurface : initialPlanReviewSurfaceState;
  const review = isPlanDecisionPending(planReview) && planReview?.document?.writable ? planReview : null;
  // Session "s1" with interaction "i7" gives "s1:i7"; without a writable review that awaits its
  // decision the key is null.
  const reviewKey = review && sessionId && `${sessionId}:${review.interaction.id}`;
  const isLocallyResolving = reviewKey !== null && reviewKey === surface.hiddenReviewKey;

  const onPlanModeEnded = useEffectEvent(inputs.onPlanModeEnded);
  useEffect(() => {
    const resolution = resolutionRef.current;
    // While the key is unchanged the review still stands, perhaps after a failed try, so plan mode
    // isn't reported as ended yet.
    if (!resolution || resolution.reviewKey === reviewKey) return;
    resolutionRef.current = null;
    if (resolution.endsPlanMode) onPlanModeEnded();
  }, [reviewKey]);

  async function decide(decision: PlanReviewDecision): Promise<void> {
    if (!sessionId || !review || !reviewKey) throw new Error("Cannot resolve a plan review without its identity");
    const tried = resolutionRef.current?.request;
    // A retry needs the same interaction and the same action. Its idempotency key is then
    // unchanged, and so is the run id that `showRun` derives from it; any other decision gets a
    // new request.
    const isRetry = tried?.interactionId === review.interaction.id && isSamePlanReviewAction(tried, decision);
    const request = isRetry ? tried : buildPlanReviewRequest(sessionId, review.interaction.id, decision);
    // Approval ends plan mode, and so does a dismissal whose source is "close". Feedback and other
    // dismissals leave it on.
    const endsPlanMode = decision.action === "dismiss" ? decision.source === "close" : decision.action === "approve";
    resolutionRef.current = { reviewKey, request, endsPlanMode };
    setSurface({
      sessionId,
      hiddenReviewKey: reviewKey,
      hiddenReviewAction: decision.action,
      suppressedRecommendationSourceMessageId: decision.action === "dismiss" ? null : review.sourceMessageId,
    });

    // The button leaves the cursor in the plan's editor, which saves by itself only once it has lost it.
    void saveOpenDrafts();
    // Stays undefined for a dismissal, which shows no message, so a failure then only brings the
    // card back.
    let takeBack: (() => void) | undefined;
    try {
      if (request.action !== "dismiss") {
        takeBack = showRun(request, chat, context);
        // The agent reads the plan from its file.
        await planDocumentClient.waitForWrites({ sessionId, sourceMessageId: review.sourceMessageId });
      }
      await transport.resolvePlanReview(request);
    } catch (error) {
      takeBack?.();
      // Reset only if this review is still the hidden one; a later decision may have put its own
      // state there while this one was awaited.
      setSurface((shown) => (shown.hiddenReviewKey === reviewKey ? initialPlanReviewSurfaceState : shown));
      // The review may be gone, or have been decided after all.
      void invalidateSnapshot(queryClient, sessionId);
      throw error;
    }
  }

  return {
    /** Null unless a review waits for its decision. */
    reviewKey,
    isLocallyResolving,
    isLocallyDismissed: isLocallyResolving && surface.hiddenReviewAction === "dismiss",
    suppressedRecommendationSourceMessageId: surface.suppressedRecommendationSourceMessageId,
    decide,
  };
}

/** The agent starts this run itself, under an id that both sides know. Returns the function that takes it back. */
function showRun(request: PlanReviewResolveRequest, chat: Chat, context: ChatSessionContext): () => void {
  const { runtime, pendingRequestRef } = context;
  const requestId = planReviewRequestId(request.idempotencyKey);
  const feedback = request.action === "feedback" ? request.text : undefined;
  const content = feedback ?? translate("chat:planDecision.approve");
  const message: UiMessage = { id: requestId, role: "user", createdAt: new Date(), parts: [{ type: "text", content }] };
  const withoutIt = (messages: readonly UiMessage[]) => messages.filter(({ id }) => id !== requestId);

  // Read before the slot is overwritten, since the previous request is needed below to withdraw it
  // if it was refused.
  const before = pendingRequestRef.current;
  pendingRequestRef.current = {
    requestId,
    payload: {
      text: feedback ?? "",
      data: {},
      requestKind: "edit_resubmit",
      ...(feedback && { requestedMode: "plan" }),
    },
  };
  runtime.claimPendingRequest(requestId);
  // Filtering first keeps a message with this id from standing in the thread twice.
  chat.setMessages((messages) => [...withoutIt(messages), message]);
  pendingRequestRef.withdrawRefused(before, chat);
  return () => {
    chat.setMessages(withoutIt);
    // The message goes in either case, but a newer request in the slot keeps both the slot and its
    // claim.
    if (pendingRequestRef.current?.requestId !== requestId) return;
    pendingRequestRef.current = null;
    runtime.releasePendingRequest(requestId);
  };
}
