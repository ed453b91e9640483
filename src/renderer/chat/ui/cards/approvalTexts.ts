import type { WaitingCard } from "@korvane/protocol";

/** How an approval is worded, on its card and in its tab: the question is the heading, whichever field holds it. */
export function approvalTexts({ title, prompt, description }: Pick<WaitingCard, "title" | "prompt" | "description">) {
  return prompt
    ? { question: prompt, caption: title, description: description || null }
    : { question: title, caption: description || null, description: null };
}
