/*
 * Decides what the waiting cards still ask of the user: cards to show, a full set of answers that
 * hasn't been taken up, or null. Approvals collected from the messages first strip the decided
 * cards; only when none is left are answers derived from them.
 */
import { useMemo } from "react";
import { deriveDecidedApprovalAnswers, filterDecidedApprovalCards } from "../../runtime/messages/decidedApprovals.ts";
import { collectActionApprovals } from "../../runtime/messages/mergeActionApprovalParts.ts";
import type { ChatSessionView } from "../../runtime/session/useChatSessionView.ts";

/** What the agent waits for. Approvals that were decided elsewhere aren't asked again. */
export function useOpenWaiting(session: ChatSessionView) {
  const { waitingId, waitingVersion, waitingCards, messages, actionApprovalsByPartId, sessionStatus } = session;
  return useMemo(() => {
    if (!waitingId || waitingCards.length === 0) return null;
    const approvals = collectActionApprovals(messages, actionApprovalsByPartId);
    const waiting = { waitingId, version: waitingVersion ?? 1 };
    const cards = filterDecidedApprovalCards(waitingId, waitingCards, approvals);
    if (cards.length > 0) return { kind: "open" as const, ...waiting, cards };
    // All are decided, and yet the agent hasn't gone on.
    const answers = deriveDecidedApprovalAnswers(waitingId, waitingCards, [], approvals);
    // With three waiting cards and two derived answers the result is null: an incomplete set is
    // never offered as untaken.
    const isUntaken = sessionStatus === "waiting" && answers.length === waitingCards.length;
    return isUntaken ? { kind: "untaken" as const, ...waiting, answers } : null;
  }, [waitingId, waitingVersion, waitingCards, messages, actionApprovalsByPartId, sessionStatus]);
}
