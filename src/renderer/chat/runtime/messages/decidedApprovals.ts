import type { ActionApprovalPart, WaitingAnswer, WaitingCard } from "@korvane/protocol";

/** The answers in card order. An approval that was decided elsewhere answers its card, over any answer given here. */
export function deriveDecidedApprovalAnswers(
  waitingId: string,
  cards: readonly WaitingCard[],
  answers: readonly WaitingAnswer[],
  approvals: readonly ActionApprovalPart[],
): WaitingAnswer[] {
  const byCardId = new Map(answers.map((answer) => [answer.cardId, answer]));
  for (const { cardId, authorizationStatus } of decidedIn(waitingId, approvals)) {
    const actionId = authorizationStatus === "allowed" ? "allow_once" : "reject";
    const isOffered = cards.find(({ id }) => id === cardId)?.actions?.some((action) => action.actionId === actionId);
    if (isOffered) byCardId.set(cardId, { cardId, selectedOptionIds: null, freeText: null, actionId });
  }
  return cards.flatMap(({ id }) => byCardId.get(id) ?? []);
}

/** The cards that are still to be answered. */
export function filterDecidedApprovalCards(
  waitingId: string,
  cards: readonly WaitingCard[],
  approvals: readonly ActionApprovalPart[],
): WaitingCard[] {
  const decidedCardIds = new Set(decidedIn(waitingId, approvals).map(({ cardId }) => cardId));
  return cards.filter(({ kind, id }) => kind !== "approval" || !decidedCardIds.has(id));
}

function decidedIn(waitingId: string, approvals: readonly ActionApprovalPart[]): ActionApprovalPart[] {
  return approvals.filter((approval) => approval.waitingId === waitingId && approval.authorizationStatus !== "pending");
}
