import type { ApprovalPreviewTarget } from "@korvane/protocol";

/** One operation on the user's data, in the form that the results tab reads. */
export interface ActionExecution {
  executionId: string;
  actionName: string;
  authorizationStatus: "allowed" | "rejected";
  /** Null: it was never started. */
  executionStatus: "processing" | "completed" | "failed" | "stopped" | null;
  failureReason: string | null;
  targets: ApprovalPreviewTarget[];
}
