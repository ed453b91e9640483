/*
 * Shows the questions of a clarification with the answers given, both taken from the tool's JSON
 * result. Each card is paired with the first answer that bears its id. A result without both lists
 * is shown as plain text, and a waiting line stands there while the tool runs without a result.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { asList, asRecord, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { parseJson, textOf } from "../../chat/runtime/tools/toolArguments.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Rows } from "./parts/Rows.tsx";
import { PlainText, Waiting } from "./parts/texts.tsx";
import type { ResultViewProps } from "./ResultViewProps.ts";
import { asText } from "./resultValues.ts";

export function ClarificationResultView({ resultContent, isRunning }: ResultViewProps) {
  const { t } = useTranslation("chat");
  const { cards, answers } = asRecord(parseJson(resultContent));
  return (
    <>
      <h3 className="font-semibold">{t("tool.clarification")}</h3>
      {isRunning && !resultContent && <Waiting text="waitingForAnswers" />}
      {Array.isArray(cards) && Array.isArray(answers) ? (
        <Rows items={recordsIn(cards)}>
          {(card) => <AnsweredCard card={card} answer={recordsIn(answers).find(({ cardId }) => cardId === card.id)} />}
        </Rows>
      ) : (
        <PlainText>{resultContent}</PlainText>
      )}
    </>
  );
}

/**
 * A card that no answer refers to gets the empty default and shows its title without chips.
 */
function AnsweredCard({ card, answer = {} }: { card: LooseRecord; answer?: LooseRecord }) {
  // Filtering the options keeps the card's order, not that of the choice: with options a, b, c and
  // the selection c, a, the chips read a, c. A selected id that no option has is dropped.
  const chosen = recordsIn(card.options).filter(({ id }) => asList(answer.selectedOptionIds).includes(id));
  const ownWords = asText(answer.freeText)?.trim();
  const chips = chosen.map(({ label }) => ({ text: textOf(label), isOption: true }));
  // The user's own words come last and without a check mark; blank ones add no chip.
  if (ownWords) chips.push({ text: ownWords, isOption: false });
  return (
    <div className="space-y-1.5">
      <p>{textOf(card.title)}</p>
      <Rows items={chips} look="chips">
        {({ text, isOption }) => (
          <span className="flex items-center gap-1">
            {isOption && <CheckIcon aria-hidden size={12} weight="bold" className="shrink-0 text-primary" />}
            {text}
          </span>
        )}
      </Rows>
    </div>
  );
}
