/*
 * Asks the questions of one waiting in turn and submits the answers to all of them together. An
 * option or the free text goes through `change` into a draft that outlasts the component; `goOn`
 * then turns to the next question or, after the last, submits. A question may be left without an
 * answer, and the cross submits an empty map, which drops whatever was answered. The draft is
 * forgotten only through the callback handed to `onSubmit`, so the caller decides when that
 * happens.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { XIcon } from "@phosphor-icons/react/X";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { isTextInUse } from "../../../ui-kit/fieldInUse.ts";
import { topmostPopup } from "../../../ui-kit/overlays/topmostPopup.ts";
import { isRepeatedClick } from "../../../ui-kit/repeatedClicks.ts";
import { CardPager } from "./CardPager.tsx";
import {
  type DraftAnswer,
  type DraftAnswers,
  draftOf,
  hasAnswer,
  isTooLong,
  StoredAnswers,
  takesSeveral,
  toWaitingAnswers,
  withFreeText,
  withOption,
} from "./clarificationAnswers.ts";
import { DecisionCard } from "./DecisionCard.tsx";
import { FreeTextAnswer } from "./FreeTextAnswer.tsx";
import { OptionRow } from "./OptionRow.tsx";
import { useCardDraft } from "./useCardDraft.ts";
import type { WaitingCardProps } from "./WaitingCardProps.ts";

interface ClarificationCardProps extends WaitingCardProps {
  /** Names this version of the questions. */
  cardKey: string;
}

/** The agent's questions, one at a time. */
export function ClarificationCard({ cards, cardKey, waitingId, topic, onSubmit }: ClarificationCardProps) {
  const { t } = useTranslation("chat");
  const [index, setIndex] = useState(0);
  // The draft is a list of pairs, card id and answer, from which the map below is rebuilt at each
  // render. `change` has to turn its map back into such a list.
  const answers = useCardDraft(cardKey, StoredAnswers, []);
  const drafts: DraftAnswers = new Map(answers.draft);
  const card = cards[index];
  if (!card) return null;
  const draft = draftOf(drafts, card);
  const isAnswered = hasAnswer(draft);

  // Returns the new map because `drafts` stays as it was until the next render. An option that
  // answers and goes on in one click would otherwise submit without itself.
  const change = (changed: DraftAnswer) => {
    const all = new Map(drafts).set(card.id, changed);
    answers.change([...all]);
    return all;
  };

  // Refused, they are on the card that comes back.
  const submit = (all: DraftAnswers) => onSubmit(waitingId, toWaitingAnswers(cards, all), answers.forget);

  const goOn = (all: DraftAnswers) => {
    // The button is only `aria-disabled` for a text that is too long, so its click still arrives
    // here and has to be stopped.
    if (isTooLong(draftOf(all, card))) return;
    if (index < cards.length - 1) return setIndex(index + 1);
    // The pager leads past a text that is too long.
    const toShorten = cards.findIndex((other) => isTooLong(draftOf(all, other)));
    // With 201 characters on the first of two questions, an answer to the second leads back to
    // index 0 and nothing is sent.
    if (toShorten >= 0) setIndex(toShorten);
    else submit(all);
  };

  return (
    <DecisionCard
      page={index}
      caption={topic && <span className="block truncate">{topic}</span>}
      heading={card.title}
      description={card.description || card.prompt}
      tools={
        <>
          <CardPager
            kind="clarification"
            index={index}
            count={cards.length}
            total={card.totalCount}
            onTurn={setIndex}
          />
          <IconButton label={t("clarification.skipAll")} onClick={() => submit(new Map())}>
            <XIcon size={16} />
          </IconButton>
        </>
      }
      footer={
        <>
          <FreeTextAnswer
            key={`${card.id}:text`}
            cardId={card.id}
            draft={draft}
            onChange={(written) => change(withFreeText(card, draft, written))}
          />
          <Button
            key={card.id}
            ref={isAnswered ? pressByShortcut : undefined}
            variant={isAnswered ? "default" : "outline"}
            aria-disabled={isTooLong(draft) || undefined}
            className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
            onClick={(event) => !isRepeatedClick(event) && goOn(drafts)}
          >
            {isAnswered ? `${t("clarification.confirm")} (${confirmShortcut()})` : t("clarification.skip")}
          </Button>
        </>
      }
    >
      <div key={card.id} className="mt-2 pr-2 pl-5 empty:hidden">
        {card.options?.map(({ id, label, description, isRecommended }, position) => {
          const chosen = draft.selectedOptionIds.includes(id);
          const choose = () => change(withOption(card, draft, id));
          const mode: Parameters<typeof OptionRow>[0] = takesSeveral(card)
            ? {
                role: "checkbox",
                "aria-checked": chosen,
                marker: chosen && <CheckIcon size={12} weight="bold" />,
                onClick: choose,
              }
            : {
                "aria-pressed": chosen,
                marker: position + 1,
                // A single choice goes on at once, with the map that `choose` returns. The
                // checkboxes above only tick, and leave going on to the button.
                onClick: (event) => !isRepeatedClick(event) && goOn(choose()),
              };
          return (
            <OptionRow key={id} chosen={chosen} description={description} {...mode}>
              {label} {isRecommended && <Badge variant="info">{t("clarification.recommended")}</Badge>}
            </OptionRow>
          );
        })}
      </div>
    </DecisionCard>
  );
}

/** For the button that names the shortcut: it works while that can be seen, unless the cursor is in another text. */
function pressByShortcut(button: HTMLButtonElement): () => void {
  function press(event: KeyboardEvent): void {
    if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return;
    // Behind an inert ancestor or under an open popup the button can't be meant, so the key is
    // left to whatever is in front.
    if (button.closest("[inert]") || topmostPopup()) return;
    const isOwn = (event.target as Element).closest("[data-slot=decision-card]") !== null;
    if (!isOwn && isTextInUse()) return;
    event.preventDefault();
    button.click();
  }
  // Capturing on the window sees the key before the field that has the focus does. React calls the
  // returned function when the button goes or the question loses its answer, so the shortcut never
  // skips a question.
  addEventListener("keydown", press, true);
  return () => removeEventListener("keydown", press, true);
}

/**
 * Only the label depends on the platform; `press` accepts either modifier key everywhere.
 */
const confirmShortcut = () => (/Mac|iPhone|iPad|iPod/.test(navigator.userAgent) ? "⌘ + ↵" : "Ctrl + ↵");
