import { nonBlankText, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";

export const PlanReviewInteraction = strictRecord({
  id: nonBlankText,
  state: z.enum(["pending", "consumed", "dismissed", "superseded", "failed"]),
});
export type PlanReviewInteraction = z.infer<typeof PlanReviewInteraction>;

export const PlanDocumentRef = strictRecord({
  filePath: nonBlankText,
  contentHash: nonBlankText,
  writable: z.boolean(),
});
export type PlanDocumentRef = z.infer<typeof PlanDocumentRef>;

export const PlanReview = strictRecord({
  reviewId: nonBlankText,
  sourceMessageId: nonBlankText,
  state: z.enum(["awaiting_decision", "revising", "approved", "dismissed", "superseded", "failed"]),
  interaction: PlanReviewInteraction,
  document: PlanDocumentRef.nullable(),
});
export type PlanReview = z.infer<typeof PlanReview>;

/** The three forms of a decision, each with the given fields besides its own. */
export function planReviewDecisionWith<Fields extends z.ZodRawShape>(fields: Fields) {
  const decision = { ...fields, sessionId: nonBlankText, interactionId: nonBlankText, idempotencyKey: nonBlankText };
  // Trimmed, a pasted table would lose its empty corner.
  const text = z.string().regex(/\S/);
  return taggedBy("action", [
    strictRecord({ ...decision, action: z.literal("approve") }),
    strictRecord({ ...decision, action: z.literal("feedback"), text, isPasted: z.boolean().optional() }),
    strictRecord({ ...decision, action: z.literal("dismiss") }),
  ]);
}

/** A decision that is still pending may be sent again only unchanged, with the same `idempotencyKey`. */
export const PlanReviewResolveRequest = planReviewDecisionWith({});
export type PlanReviewResolveRequest = z.infer<typeof PlanReviewResolveRequest>;

export type PlanReviewChoice =
  | { action: "approve" }
  /** Others may have written some of a pasted text. */
  | { action: "feedback"; text: string; isPasted?: boolean }
  | { action: "dismiss" };

export function buildPlanReviewRequest(
  sessionId: string,
  interactionId: string,
  choice: PlanReviewChoice,
): PlanReviewResolveRequest {
  const decision = { sessionId, interactionId, idempotencyKey: crypto.randomUUID() };
  return choice.action === "feedback" ? { ...decision, ...choice } : { ...decision, action: choice.action };
}

/** The id of the run that a decision starts, and of that run's user message. */
export const planReviewRequestId = (idempotencyKey: string) => `plan-review:${idempotencyKey}`;

export function isSamePlanReviewAction(pending: PlanReviewChoice, choice: PlanReviewChoice): boolean {
  if (pending.action === "feedback" && choice.action === "feedback") return pending.text === choice.text;
  return pending.action === choice.action;
}
