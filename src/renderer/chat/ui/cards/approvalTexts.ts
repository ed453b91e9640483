import type { WaitingCard } from "@korvane/protocol";
import { showHiddenMarks } from "../thread/approvals/honestText.ts";

/** How an approval is worded, on its card and in its tab: the question is the heading, whichever field holds it. */
export function approvalTexts({ title, prompt, description }: Pick<WaitingCard, "title" | "prompt" | "description">) {
  const shown = (text: string | null | undefined) => (text ? showHiddenMarks(text) : null);
  return prompt
    ? { question: showHiddenMarks(prompt), caption: shown(title), description: shown(description) }
    : { question: showHiddenMarks(title), caption: shown(description), description: null };
}
