import { nonEmptyText, openRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { ActionApprovalPart } from "./actionApprovals.ts";
import { ChatSessionStatus } from "./chatStates.ts";
import { PlanReview } from "./planReviews.ts";

export const SubAgentStatusUpdate = openRecord({
  subSessionId: nonEmptyText,
  toolCallId: z.string().optional(),
  title: nonEmptyText,
  description: z.string().optional(),
  status: ChatSessionStatus.exclude(["waiting"]),
});
export type SubAgentStatusUpdate = z.infer<typeof SubAgentStatusUpdate>;

/** The CUSTOM run events that the pages act on. */
export const KnownCustomEvent = taggedBy("name", [
  openRecord({ name: z.literal("SESSION_TITLE_UPDATED"), value: openRecord({ title: z.string().regex(/\S/) }) }),
  openRecord({ name: z.literal("plan-review-updated"), value: openRecord({ planReview: PlanReview.nullable() }) }),
  openRecord({ name: z.literal("action-approval-updated"), value: openRecord({ approval: ActionApprovalPart }) }),
  openRecord({ name: z.literal("SUB_AGENT_STATUS"), value: SubAgentStatusUpdate }),
  // The first attempt isn't a retry: the user sees retry `attempt - 1` of `maxAttempts - 1`.
  openRecord({
    name: z.literal("MODEL_RETRY_STATUS"),
    value: openRecord({ attempt: z.int().min(2), maxAttempts: z.int(), pauseSeconds: z.number().optional() }).refine(
      ({ attempt, maxAttempts }) => maxAttempts >= attempt,
    ),
  }),
]);
export type KnownCustomEvent = z.infer<typeof KnownCustomEvent>;

/** Null for another name or a value of another shape; either leaves the reader's state as it is. */
export function readCustomEvent(event: { name: string; value: unknown }): KnownCustomEvent | null {
  return KnownCustomEvent.safeParse(event).data ?? null;
}
