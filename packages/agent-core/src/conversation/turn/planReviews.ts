import { createHash } from "node:crypto";
import { replaceFileSync } from "@korvane/files";
import { type ChatMessage, type PlanReview, parseProposedPlan } from "@korvane/protocol";
import type { Run } from "./Run.ts";

/** Writes the plan that a turn proposed, and returns its review. Undefined when the session's review stays as it is. */
export function reviewAfterTurn(run: Run, hasCompleted: boolean): PlanReview | undefined {
  if (run.session.parent) return undefined;
  const proposal = hasCompleted && run.turn.mode === "plan" ? proposalIn(run.transcript.messages) : undefined;
  if (!proposal) {
    const { planReview } = run.session;
    return planReview?.state === "revising" ? closedReview(planReview, "failed", "failed") : undefined;
  }
  const filePath = run.store.folder.planOf(run.turn.sessionId);
  const markdown = `${proposal.markdown}\n`;
  replaceFileSync(filePath, markdown, { mode: 0o600 });
  return {
    reviewId: `review_${run.turn.id}`,
    sourceMessageId: proposal.messageId,
    state: "awaiting_decision",
    interaction: { id: `interaction_${run.turn.id}`, state: "pending" },
    document: { filePath, contentHash: hashOf(markdown), writable: true },
  };
}

/** The turn's last plan, whatever it said or did after that. */
function proposalIn(messages: ChatMessage[]) {
  const texts = messages.flatMap(({ role, messageId, parts }) =>
    parts.flatMap((part) => (role === "assistant" && part.type === "text" ? { messageId, text: part.text } : [])),
  );
  const proposals = texts.flatMap(({ messageId, text }) => {
    const { plan } = parseProposedPlan(text, true);
    return plan ? { messageId, markdown: plan.markdown } : [];
  });
  return proposals.at(-1);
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
