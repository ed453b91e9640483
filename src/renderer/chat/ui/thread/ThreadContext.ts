import type { ActionApprovalPart } from "@korvane/protocol";
import { createContext } from "react";
import type { ChatRuntimeState } from "../../runtime/state/ChatRuntimeState.ts";

export interface OpenedPlan {
  sourceMessageId: string;
  markdown: string;
  title: string;
  editable: boolean;
  readSessionPlanDocument: boolean;
}

/** What the thread's host does on a click. Where it does nothing, nothing is offered. */
export interface ThreadOpeners {
  onToolCallClick?: (toolCallId: string) => void;
  onOpenFile?: (path: string) => void;
  onOpenPlan?: (plan: OpenedPlan) => void;
  onOpenSubAgent?: (subSessionId: string, iconIndex: number) => void;
  onOpenApprovalDetails?: (approval: ActionApprovalPart) => void;
}

export type LiveSteps = Partial<
  Pick<ChatRuntimeState, "reasoningByStepId" | "completedThinkingStepIds" | "subAgentStatuses">
>;

export interface ThreadSurroundings extends ThreadOpeners, LiveSteps {
  /** The session's calls for sub-agents, in order: each has the icon of its place. */
  spawnCallIds?: readonly string[];
  timeZone?: string;
}

/** What every row may need. A piece of streamed text never changes it. */
export const ThreadContext = createContext<ThreadSurroundings>({});
