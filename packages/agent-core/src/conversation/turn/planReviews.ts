import { createHash } from "node:crypto";
import { replaceFileSync } from "@korvane/files";
import type { ChatMessage, PlanReview } from "@korvane/protocol";
import { textOf } from "../../ground/model/messageText.ts";
import type { Run } from "./Run.ts";

/** Writes the plan that a turn proposed, and returns its review. Undefined when the session's review stays as it is. */
export function reviewAfterTurn(run: Run, answer: ChatMessage | undefined): PlanReview | undefined {
  if (run.session.parent) return undefined;
  const plan = /<proposed_plan>(.*)<\/proposed_plan>/s.exec(textOf(answer))?.[1]?.trim();
  if (!answer || !plan) {
    const { planReview } = run.session;
    return planReview?.state === "revising" ? closedReview(planReview, "failed", "failed") : undefined;
  }
  const filePath = run.store.folder.planOf(run.turn.sessionId);
  const markdown = `${plan}\n`;
  replaceFileSync(filePath, markdown, { mode: 0o600 });
  return {
    reviewId: `review_${run.turn.id}`,
    sourceMessageId: answer.messageId,
    state: "awaiting_decision",
    interaction: { id: `interaction_${run.turn.id}`, state: "pending" },
    document: { filePath, contentHash: hashOf(markdown), writable: true },
  };
}

/** The review once nobody can decide on it any more. `markdown` is the plan as it then stood. */
export function closedReview(
  review: PlanReview,
  state: PlanReview["state"],
  interactionState: PlanReview["interaction"]["state"],
  markdown?: string,
): PlanReview {
  const content = markdown === undefined ? {} : { contentHash: hashOf(markdown) };
  return {
    ...review,
    state,
    interaction: { ...review.interaction, state: interactionState },
    document: review.document && { ...review.document, ...content, writable: false },
  };
}

const hashOf = (markdown: string) => createHash("sha256").update(markdown).digest("hex");
