/*
 * Shows the operations of one waiting in turn, takes an action for each, and hands the whole set
 * over when none is left undecided. `approvalTexts` words the card shown, `OperationPreview`
 * spells out its content, and a click runs `choose`, which records the decision and then turns to
 * an undecided card or submits. The decisions live in this component's state alone, by card id, so
 * a remount begins with none. Paging back lets a decision be replaced as long as another card is
 * still undecided.
 */
import type { WaitingAction, WaitingCard } from "@korvane/protocol";
import { type ReactNode, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { isRepeatedClick } from "../../../ui-kit/repeatedClicks.ts";
import { previewTexts } from "../thread/approvals/honestText.ts";
import { OperationPreview } from "../thread/approvals/OperationPreview.tsx";
import { approvalTexts } from "./approvalTexts.ts";
import { CardPager } from "./CardPager.tsx";
import { DecisionCard } from "./DecisionCard.tsx";
import type { WaitingCardProps } from "./WaitingCardProps.ts";

export interface ApprovalCardProps extends WaitingCardProps {
  renderDetailsAction?(card: WaitingCard, waitingId: string): ReactNode;
  onOpenFile?(path: string): void;
}

/** Operations to allow or reject, one at a time. Submits once, when each has its decision. */
export function ApprovalCard(props: ApprovalCardProps) {
  const { cards, waitingId, topic, onSubmit, renderDetailsAction, onOpenFile } = props;
  const { t } = useTranslation("chat");
  const texts = useTexts(previewTexts);
  const [index, setIndex] = useState(0);
  /** By card id. */
  const [actionIds, setActionIds] = useState<ReadonlyMap<string, string>>(new Map());
  const card = cards[index];
  // The hooks stand above this return because React needs them in the same order at every render.
  // Past it, `choose` can rely on a card.
  if (!card) return null;
  const { question, caption, description } = approvalTexts(card);
  // Derived, not stored: nothing here takes a decision away, so after the last one the actions and
  // the pager stay disabled and no second submit can start.
  const isSubmitted = cards.every(({ id }) => actionIds.has(id));

  const choose = (actionId: string) => {
    // The state still holds the old map during this call. The search and the submit below need
    // this copy, which already has the new choice in it.
    const all = new Map(actionIds).set(card.id, actionId);
    setActionIds(all);
    // Searches from the first card, not from the current one: whoever pages ahead in a set of two
    // and decides index 1 first is taken back to index 0.
    const undecided = cards.findIndex(({ id }) => !all.has(id));
    if (undecided >= 0) return setIndex(undecided);
    onSubmit(
      waitingId,
      cards.map(({ id }) => ({ cardId: id, selectedOptionIds: null, freeText: null, actionId: all.get(id) })),
    );
  };

  return (
    <DecisionCard
      page={index}
      caption={caption ?? <span className="block truncate">{topic}</span>}
      heading={question}
      description={description}
      tools={
        cards.length > 1 && (
          <CardPager kind="approval" index={index} count={cards.length} disabled={isSubmitted} onTurn={setIndex} />
        )
      }
      footer={
        <>
          <div className="mr-auto -ml-3.5 empty:hidden">{renderDetailsAction?.(card, waitingId)}</div>
          {noFirst(card.actions ?? []).map(({ actionId, label, style }) => {
            const chosen = actionIds.get(card.id) === actionId;
            return (
              <Button
                // Not the same button on the next card: a key held down would decide that one, too.
                key={`${card.id}:${actionId}`}
                variant={style === "primary" ? "default" : "outline"}
                aria-pressed={chosen}
                disabled={isSubmitted}
                loading={isSubmitted && chosen}
                className="wrap-anywhere h-auto min-h-9 max-w-full whitespace-normal py-1 ring-primary ring-offset-2 aria-pressed:ring-2"
                onClick={(event) => !isRepeatedClick(event) && choose(actionId)}
              >
                {label}
              </Button>
            );
          })}
        </>
      }
    >
      {card.content?.some(({ targetObj, targetItemList }) => targetObj || targetItemList?.length) && (
        <section key={card.id} aria-label={t("approval.preview")} className="mt-3 mr-4 mb-1 ml-8">
          <OperationPreview content={card.content} variant="summary" onOpenFile={onOpenFile} />
        </section>
      )}
      {/* Over the last line in sight while the card hides more: what counts may stand there. */}
      <p className="surface-sheet invisible sticky bottom-0 -mt-6 py-1 pr-4 pl-8 font-medium text-signal-foreground text-xs [@container_scroll-state(scrollable:bottom)]:visible">
        {texts("moreBelow")}
      </p>
    </DecisionCard>
  );
}

/** The narrow yes comes first in the card. The no stands left of it, wider ones beside it. */
const noFirst = ([yes, no, ...wider]: readonly WaitingAction[]) => [no, yes, ...wider].filter((it) => it !== undefined);
