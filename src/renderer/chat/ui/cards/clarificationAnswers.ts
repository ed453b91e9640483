import type { WaitingAnswer, WaitingCard } from "@korvane/protocol";
import { z } from "@korvane/protocol";
import { trimMessage } from "../../trimMessage.ts";

/** What the user has done on one question so far. */
const DraftAnswer = z.object({
  selectedOptionIds: z.array(z.string()),
  /** Null while the field for an answer in one's own words is closed. */
  freeText: z.string().nullable(),
  /** Something was, into the field. Undo may bring it back, so this holds also when the field was emptied since. */
  isPasted: z.boolean().optional(),
});
export type DraftAnswer = z.infer<typeof DraftAnswer>;

export const StoredAnswers = z.array(z.tuple([z.string(), DraftAnswer]));

/** By card id. */
export type DraftAnswers = ReadonlyMap<string, DraftAnswer>;

const MAX_FREE_TEXT_LENGTH = 200;
const UNTOUCHED: DraftAnswer = { selectedOptionIds: [], freeText: null };

/** Without options the field is all there is, so it stays open. */
const takesOnlyText = (card: WaitingCard) => !card.options?.length;

export function draftOf(drafts: DraftAnswers, card: WaitingCard): DraftAnswer {
  const draft = drafts.get(card.id) ?? UNTOUCHED;
  return takesOnlyText(card) ? { ...draft, freeText: draft.freeText ?? "" } : draft;
}

export const takesSeveral = (card: WaitingCard) => card.selectionMode === "multiple";

export const isTooLong = ({ freeText }: DraftAnswer) => (freeText?.length ?? 0) > MAX_FREE_TEXT_LENGTH;

export const hasAnswer = (draft: DraftAnswer) => draft.selectedOptionIds.length > 0 || Boolean(draft.freeText?.trim());

export function withOption(card: WaitingCard, draft: DraftAnswer, optionId: string): DraftAnswer {
  if (!takesSeveral(card)) return { selectedOptionIds: [optionId], freeText: null };
  const others = draft.selectedOptionIds.filter((id) => id !== optionId);
  return { ...draft, selectedOptionIds: draft.selectedOptionIds.includes(optionId) ? others : [...others, optionId] };
}

export function withFreeText(
  card: WaitingCard,
  draft: DraftAnswer,
  { freeText, isPasted }: Pick<DraftAnswer, "freeText" | "isPasted">,
): DraftAnswer {
  const replacesOption = !takesSeveral(card) && Boolean(freeText?.trim());
  return {
    selectedOptionIds: replacesOption ? [] : draft.selectedOptionIds,
    freeText,
    isPasted: isPasted || draft.isPasted,
  };
}

/** One answer for every card, in the cards' order. A skipped one holds nothing but nulls. */
export function toWaitingAnswers(cards: readonly WaitingCard[], drafts: DraftAnswers): WaitingAnswer[] {
  return cards.map((card) => {
    const draft = draftOf(drafts, card);
    const freeText = trimMessage(draft.freeText ?? "") || null;
    return {
      cardId: card.id,
      selectedOptionIds: hasAnswer(draft) ? draft.selectedOptionIds : null,
      freeText,
      ...(freeText && draft.isPasted && { isPasted: true }),
      actionId: null,
    };
  });
}
