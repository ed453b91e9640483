import { ApprovalCard, type ApprovalCardProps } from "./ApprovalCard.tsx";
import { ClarificationCard } from "./ClarificationCard.tsx";

interface WaitingCardPanelProps extends ApprovalCardProps {
  version: number;
}

/** Another waiting or version starts afresh, and so does an approval whose operations have changed. */
export function WaitingCardPanel({ version, renderDetailsAction, ...waiting }: WaitingCardPanelProps) {
  const key = `${waiting.waitingId}:${version}`;
  return waiting.cards[0]?.kind === "approval" ? (
    <ApprovalCard key={`${key}:${JSON.stringify(waiting.cards)}`} {...waiting} {...{ renderDetailsAction }} />
  ) : (
    <ClarificationCard key={key} {...waiting} />
  );
}
