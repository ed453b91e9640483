import { isPlainObject } from "@korvane/protocol";
import { asList, asRecord, recordsIn } from "#shared/looseRecords.ts";
import { type ToolArguments, textOf } from "../../runtime/tools/toolArguments.ts";
import { LIST_SEPARATOR } from "./arguments/summarizers.ts";

export interface AskedQuestion {
  question: string;
  /** The chosen options, then the user's own words. */
  answer: string;
  /** The user passed over it. */
  skipped?: true;
  /** The user never came to it. */
  unanswered?: true;
  isRecommended: boolean;
}

export function extractWaitingCards(args: ToolArguments, result: unknown): unknown[] {
  const places = [args.input, args, asRecord(result).data, result];
  return places.map((place) => asList(asRecord(place).cards)).find((cards) => cards.length > 0) ?? [];
}

export function buildAskedQuestions(args: ToolArguments, result: unknown): AskedQuestion[] {
  const answers = recordsIn(answersIn(result));
  return extractWaitingCards(args, result).flatMap((card): AskedQuestion | [] => {
    const question = questionOf(card);
    if (!question) return [];
    const entry = isPlainObject(card) ? answers.findLast(({ cardId }) => cardId === card.id) : undefined;
    if (!entry) return { question, answer: "", isRecommended: false };
    const answer = answerText(card, entry);
    const isRecommended = chosenOptions(card, entry).some((option) => option.isRecommended === true);
    if (answer) return { question, answer, isRecommended };
    return { question, answer, isRecommended, ...(entry.omitted === true ? { unanswered: true } : { skipped: true }) };
  });
}

export function formatWaitingAnswers(cards: unknown[], answers: unknown): string {
  if (typeof answers === "string") return answers;
  const wordsOf = (entry: unknown) => {
    if (!isPlainObject(entry)) return textOf(entry);
    const card = cards.find((card) => asRecord(card).id === entry.cardId);
    return answerText(card, entry);
  };
  return asList(answers).map(wordsOf).filter(Boolean).join("；");
}

/** The first question, followed by all the answers. */
export function summarizeWaitingAnswers(args: ToolArguments, result: unknown): string {
  const cards = extractWaitingCards(args, result);
  return [questionOf(cards[0]), formatWaitingAnswers(cards, answersIn(result))].filter(Boolean).join("：");
}

function answersIn(result: unknown): unknown {
  return asRecord(asRecord(result).data).answers ?? asRecord(result).answers;
}

function questionOf(card: unknown): string {
  const { title, prompt, description } = asRecord(card);
  return [card, title, prompt, description].filter((text) => typeof text === "string").find(Boolean) ?? "";
}

/** An option that the card doesn't list is known by its id alone. */
function chosenOptions(card: unknown, entry: ToolArguments): ToolArguments[] {
  const options = recordsIn(asRecord(card).options);
  return asList(entry.selectedOptionIds).map((id) => options.find((option) => option.id === id) ?? { id });
}

function answerText(card: unknown, entry: ToolArguments): string {
  const labels = chosenOptions(card, entry).map(({ label, value, id }) => textOf(label ?? value ?? id));
  const ownWords = typeof entry.freeText === "string" ? entry.freeText.trim() : "";
  return [...labels, ownWords].filter(Boolean).join(LIST_SEPARATOR);
}
