import type {
  ActionApprovalPart,
  AgentPhase,
  ChatArtifact,
  ChatRunEventOf,
  ChatSessionStatus,
  ChatSubmitKind,
  PlanReview,
  SubAgentStatusUpdate,
  TodoCard,
  WaitingAnswer,
  WaitingCard,
} from "@korvane/protocol";
import { type ExecutionTimer, idleExecutionTimer } from "./executionTimer.ts";

/**
 * All that a window knows of a session's run, besides its messages. Nothing in it is ever changed in place, and the
 * next state shares whatever it didn't change, so views compare its fields by identity.
 */
export type ChatRuntimeState = Readonly<{
  control: ChatControlState;
  todoCard: TodoCard | null;
  /** The stream has set or cleared the card, so a session detail mustn't. */
  hasLiveTodoCard: boolean;
  todoCardTurnId: string | null;
  agentPhase: AgentPhase | null;
  runError: ChatRunError | null;
  /** The turn that the error card's retry regenerates. */
  failedTurnId: string | null;
  /** Set while a request that follows an error runs: late news of the failed turn is ignored meanwhile. */
  pendingErrorCardRetry: Readonly<{ failedTurnId: string | null }> | null;
  activeTurnId: string | null;
  completedThinkingStepIds: ReadonlySet<string>;
  toolStatusesByCallId: ReadonlyMap<string, "completed" | "failed" | "cancelled">;
  finalizationsByTurnId: ReadonlyMap<string, TurnFinalization>;
  planTurnIds: ReadonlySet<string>;
  /** By the id of the turn's final message. */
  liveArtifactsMap: ReadonlyMap<string, readonly LiveArtifact[]>;
  waitingId: string | null;
  waitingVersion: number | null;
  waitingCards: readonly WaitingCard[];
  resolvedWaitingIds: ReadonlySet<string>;
  resolvedWaitingToolCallIds: ReadonlySet<string>;
  /** Only the answers given in this window. */
  resolvedWaitingAnswersById: ReadonlyMap<string, readonly WaitingAnswer[]>;
  /** The cards of every waiting seen, the open one included. */
  resolvedWaitingCardsById: ReadonlyMap<string, readonly WaitingCard[]>;
  waitingToolCallIdsById: ReadonlyMap<string, string>;
  waitingTurnIdsById: ReadonlyMap<string, ReadonlySet<string>>;
  planReview: PlanReview | null;
  actionApprovalsByPartId: ReadonlyMap<string, ActionApprovalPart>;
  /** By the child's session id. */
  subAgentStatuses: ReadonlyMap<string, SubAgentStatus>;
  /** Whether any event has come since the last request was claimed. */
  hasReceivedAgUiEvent: boolean;
  execution: ExecutionTimer;
  reasoningByStepId: ReadonlyMap<string, ReasoningStepTimer>;
  stream: StreamConnectionStatus;
  contextCompaction: ContextCompactionStatus | null;
  modelRetry: ModelRetryStatus | null;
}>;

export type ChatControlState = Readonly<{
  sessionTitle: string | null;
  sessionTitleUpdatedAt: string | null;
  sessionTitleSource: "run_started" | "custom_event" | null;
  sessionStatus: ChatSessionStatus;
  canSend: boolean;
  canStop: boolean;
  submitKind: ChatSubmitKind;
  /** 0 until the first event. */
  lastSeq: number;
}>;

export type ChatRunError = Readonly<{
  message: string;
  retryable: boolean;
  errorType?: string;
  errorCode?: string;
  suggestion?: string;
  /** Marks an error that was read from a session detail. */
  scope?: "agent";
}>;

export type ReasoningStepTimer = Readonly<{
  stepId: string;
  status: "running" | "completed";
  startedAt: string | null;
  endedAt: string | null;
  durationMs: number | null;
  expanded: boolean;
  observedStartedAtMs?: number;
  observedEndedAtMs?: number;
}>;

export type TurnFinalization = Readonly<{
  finalAssistantMessageId: string | null;
  status: ChatRunEventOf<"TURN_FINALIZED">["status"];
  actionResultsQueryEnabled?: false;
}>;

export type LiveArtifact = Readonly<
  Pick<
    ChatArtifact,
    "artifactId" | "fileName" | "filePath" | "mimeType" | "sizeBytes" | "status" | "errorMessage" | "downloadUrl"
  >
>;

export type SubAgentStatus = Readonly<Omit<SubAgentStatusUpdate, "subSessionId">>;
export type ModelRetryStatus = Readonly<{
  turnId: string;
  retryNumber: number;
  maxRetries: number;
  /** When a longer pause is over. */
  goesOnAt?: number;
}>;
export type ContextCompactionStatus = Readonly<{ attemptId: string; startedAt: string }>;

export type StreamConnectionStatus = Readonly<{
  status: "connected" | "disconnected" | "resumed" | "failed";
  streamEpoch: string | null;
  resumeAfterSeq: number | null;
}>;

export const initialChatRuntimeState: ChatRuntimeState = {
  control: {
    sessionTitle: null,
    sessionTitleUpdatedAt: null,
    sessionTitleSource: null,
    sessionStatus: "pending",
    canSend: true,
    canStop: false,
    submitKind: "user_message",
    lastSeq: 0,
  },
  todoCard: null,
  hasLiveTodoCard: false,
  todoCardTurnId: null,
  agentPhase: null,
  runError: null,
  failedTurnId: null,
  pendingErrorCardRetry: null,
  activeTurnId: null,
  completedThinkingStepIds: new Set(),
  toolStatusesByCallId: new Map(),
  finalizationsByTurnId: new Map(),
  planTurnIds: new Set(),
  liveArtifactsMap: new Map(),
  waitingId: null,
  waitingVersion: null,
  waitingCards: [],
  resolvedWaitingIds: new Set(),
  resolvedWaitingToolCallIds: new Set(),
  resolvedWaitingAnswersById: new Map(),
  resolvedWaitingCardsById: new Map(),
  waitingToolCallIdsById: new Map(),
  waitingTurnIdsById: new Map(),
  planReview: null,
  actionApprovalsByPartId: new Map(),
  subAgentStatuses: new Map(),
  hasReceivedAgUiEvent: false,
  execution: idleExecutionTimer,
  reasoningByStepId: new Map(),
  stream: { status: "connected", streamEpoch: null, resumeAfterSeq: null },
  contextCompaction: null,
  modelRetry: null,
};
