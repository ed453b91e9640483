import type { ChatSessionStatus, ModelSwitchNotice, PlanReview } from "@korvane/protocol";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ChatRuntimeState } from "../../../runtime/state/ChatRuntimeState.ts";
import type { ExecutionTimer } from "../../../runtime/state/executionTimer.ts";

type RunState = Pick<
  ChatRuntimeState,
  | "activeTurnId"
  | "execution"
  | "finalizationsByTurnId"
  | "contextCompaction"
  | "planTurnIds"
  | "runError"
  | "failedTurnId"
>;

/** What decides, besides the messages, which rows the thread has. */
export interface ThreadState extends Partial<RunState> {
  sessionStatus: ChatSessionStatus;
  isStreaming: boolean;
  isRequestPending?: boolean;
  executionByTurnId?: ReadonlyMap<string, ExecutionTimer>;
  planReview?: PlanReview | null;
  /** A decision on the plan is on its way. */
  optimisticPlanReviewReadOnly?: boolean;
  /** These three are by the id of a message. */
  payloadMap?: ReadonlyMap<string, ChatSendPayload>;
  modelSwitchMap?: ReadonlyMap<string, ModelSwitchNotice>;
  artifactsMap?: ChatRuntimeState["liveArtifactsMap"];
  recommendationTurnId?: string | null;
  suppressedRecommendationSourceMessageId?: string | null;
}

export function isSessionActive(status: ChatSessionStatus): boolean {
  return status === "in_progress" || status === "waiting";
}

export function isPlanDecisionPending(review: PlanReview | null | undefined): boolean {
  return review?.state === "awaiting_decision" && review.interaction.state === "pending";
}
