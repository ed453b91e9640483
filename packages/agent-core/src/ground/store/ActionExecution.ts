import type { ApprovalPreviewTarget } from "@korvane/protocol";

/** One operation on the user's data, in the form that the results tab reads. */
export interface ActionExecution {
  executionId: string;
  actionName: string;
  authorizationStatus: "allowed" | "rejected";
  /** Null: it was never started. */
  executionStatus: "processing" | "completed" | "partial_completed" | "failed" | "stopped" | null;
  failureReason: string | null;
  /** A target without an outcome of its own shares the operation's. */
  targets: (ApprovalPreviewTarget & Partial<TargetOutcome>)[];
}

export interface TargetOutcome {
  executionStatus: "completed" | "failed";
  failureReason?: string;
}
