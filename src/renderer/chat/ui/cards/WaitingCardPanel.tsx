import { ApprovalCard, type ApprovalCardProps } from "./ApprovalCard.tsx";
import { ClarificationCard } from "./ClarificationCard.tsx";

interface WaitingCardPanelProps extends ApprovalCardProps {
  version: number;
  sessionId: string | null;
}

/** Another waiting or version starts afresh, and so does an approval whose operations have changed. */
export function WaitingCardPanel({
  version,
  sessionId,
  renderDetailsAction,
  onOpenFile,
  ...waiting
}: WaitingCardPanelProps) {
  const key = `${waiting.waitingId}:${version}`;
  // Not the whole cards: a snapshot spells out the fields that the stream leaves out, and would undo the choices made.
  const operations = JSON.stringify(waiting.cards.map(({ id, title, content }) => [id, title, content]));
  return waiting.cards[0]?.kind === "approval" ? (
    <ApprovalCard key={`${key}:${operations}`} {...waiting} {...{ renderDetailsAction, onOpenFile }} />
  ) : (
    <ClarificationCard key={key} cardKey={`${sessionId}:${key}`} {...waiting} />
  );
}
