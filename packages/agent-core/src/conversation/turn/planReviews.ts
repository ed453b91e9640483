import { createHash } from "node:crypto";
import { copyFileSync, existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { type ChatMessage, type PlanReview, parseProposedPlan } from "@korvane/protocol";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Run } from "./Run.ts";
import { recordArtifacts } from "./recordArtifacts.ts";

/** Writes the plan that a turn proposed, and returns its review. Undefined when the session's review stays as it is. */
export function reviewAfterTurn(run: Run, hasCompleted: boolean): PlanReview | undefined {
  if (run.session.parent) return undefined;
  const { planReview } = run.session;
  const proposal = hasCompleted && run.turn.mode === "plan" ? proposalIn(run.transcript.messages) : undefined;
  const interaction = { id: `interaction_${run.turn.id}`, state: "pending" } as const;
  if (!proposal) {
    if (planReview?.state !== "revising") return undefined;
    // A question about the plan was answered, or failed. The plan still waits, as the user has edited it.
    const document = planReview.document && { ...planReview.document, writable: true };
    return { ...planReview, state: "awaiting_decision", interaction, document };
  }
  const filePath = run.store.folder.planOf(run.turn.sessionId);
  keepEditedPlan(run, filePath);
  const markdown = `${proposal.markdown}\n`;
  replaceFileSync(filePath, markdown, { mode: 0o600 });
  return {
    reviewId: `review_${run.turn.id}`,
    sourceMessageId: proposal.messageId,
    state: "awaiting_decision",
    interaction,
    document: { filePath, contentHash: hashOf(markdown), writable: true },
  };
}

/**
 * What the agent wrote stands in its messages. What the user made of it stands only in the file that is to be replaced,
 * unless this turn was given it to revise.
 */
function keepEditedPlan(run: Run, filePath: string): void {
  const markdown = editedPlanOf(run.store, run.turn.sessionId);
  if (!markdown || markdown === run.turn.plan?.trim()) return;
  const keptPath = join(dirname(filePath), `plan-${run.turn.id.slice(0, 8)}.md`);
  copyFileSync(filePath, keptPath);
  recordArtifacts(run, [keptPath]);
}

/** The session's plan where it isn't the one that the agent wrote there last. */
export function editedPlanOf({ folder, messages, turns }: CompanyStore, sessionId: string): string | undefined {
  const filePath = folder.planOf(sessionId);
  const markdown = existsSync(filePath) ? readFileSync(filePath, "utf8").trim() : "";
  const planned = turns.lastOf(sessionId).filter(({ mode, status }) => mode === "plan" && status === "completed");
  return markdown === proposalIn(messages.ofTurns(planned))?.markdown ? undefined : markdown;
}

/** The last plan, whatever the agent said or did after that. */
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

/** The user's next message ends the wait for a decision. A question about the plan that is asked again only halts it. */
export function reviewDuring({ turn }: Run, review: PlanReview): PlanReview {
  return turn.mode === "plan" && turn.plan !== null
    ? closedReview(review, "revising", "consumed")
    : closedReview(review, "superseded", "superseded");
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
