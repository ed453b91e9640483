import type {
  AuthorizationPreference,
  ChatCancel,
  ChatCancelResult,
  ChatErrorMessage,
  ChatEventMessage,
  ChatFeedbackSubmit,
  ChatHistoryGet,
  ChatHistoryResult,
  ChatRequestMessage,
  ChatResyncRequiredMessage,
  ChatSnapshotResult,
  ControlAnswer,
  ModelOption,
  PlanReviewResolveRequest,
  SessionRecommendation,
  TurnActionExecutions,
} from "@korvane/protocol";
import type { TurnFeedbackInput } from "../../../shell/chat-environment/turnFeedback.ts";
import type { Listen } from "../registry/ChatRuntimeHandle.ts";
import type { SessionContextStrip, SessionListItem } from "./normalizeListings.ts";
import type { SessionDetail } from "./normalizeSessionDetail.ts";

/** The chat's one way to the agent. A member that is absent is a feature that isn't offered. None needs `this`. */
export interface ChatTransport {
  /** With `optimisticCancel`, a stop ends the run here at once instead of waiting for the agent's word. */
  capabilities: { canSubscribe: boolean; optimisticCancel?: boolean };

  sendRequest(request: ChatRequestMessage): void;
  /** With an empty `requestId`, it stops whatever the session is running. */
  sendCancel(cancel: ChatCancel): void;
  sendSubscribe(sessionId: string, options?: SubscribeOptions): void;
  sendUnsubscribe(sessionId: string): void;

  getHistory(request: ChatHistoryGet): Promise<ChatHistoryResult>;
  getSnapshot?(sessionId: string, range?: SnapshotRange): Promise<ChatSnapshotResult>;
  getSessionList(params?: SessionListParams): Promise<SessionListPage>;
  getSessionDetail(sessionId: string): Promise<SessionDetail>;
  getSessionRecommendation(sessionId: string): Promise<SessionRecommendation>;
  getSessionContextStrip(sessionId: string): Promise<SessionContextStrip>;
  getTurnActionExecutions?(turn: { sessionId: string; turnId: string }): Promise<TurnActionExecutions>;
  getSkillList(): Promise<SkillOption[]>;

  getModelSelection?(sessionId?: string): Promise<ModelSelection>;
  listModels?(): Promise<ModelOption[]>;
  setModel?(modelRef: string, sessionId?: string): Promise<ControlAnswer<"model", "set">>;
  setAutoMode?(enabled: boolean): Promise<{ autoModeEnabled: boolean }>;
  setAuthorizationPreference?(sessionId: string, preference: AuthorizationPreference): Promise<AuthorizationPreference>;

  updateSessionTitle(sessionId: string, title: string): Promise<void>;
  archiveSession(sessionId: string): Promise<void>;
  unarchiveSession(sessionId: string): Promise<void>;
  deleteSession(sessionId: string): Promise<void>;
  submitFeedback(
    sessionId: string,
    turnId: string,
    value: FeedbackValue,
    tags?: string[],
    reason?: string,
    context?: FeedbackContext,
  ): Promise<void>;
  resolvePlanReview(request: PlanReviewResolveRequest): Promise<void>;

  onChatEvent: Listen<ChatEventMessage>;
  onChatError: Listen<ChatErrorMessage>;
  onChatResync: Listen<ChatResyncRequiredMessage>;
  onCancelResult?: Listen<ChatCancelResult>;
}

export type TransportMember<Name extends keyof ChatTransport> = NonNullable<ChatTransport[Name]>;

export interface SubscribeOptions {
  streamEpoch?: string;
  afterSeq?: number;
}

/** The last `turnLimit` turns, or those before `beforeTurnId`. Without a range, the whole session. */
export interface SnapshotRange {
  turnLimit?: number;
  beforeTurnId?: string;
}

export interface SessionListParams {
  cursor?: string;
  limit?: number;
  keyword?: string;
  archived?: boolean;
}

export interface SessionListPage {
  sessions: SessionListItem[];
  nextCursor?: string;
  hasMore: boolean;
}

/** `id`, `name` and `slug` all carry the skill's name. */
export interface SkillOption {
  id: string;
  name: string;
  slug: string;
  description: string;
  source?: string;
  /** Only on a skill that is switched off. */
  enabled?: false;
}

export interface ModelSelection {
  selectedModelRef: string | null;
  selectedModelDisplayName: string | null;
  autoModeEnabled: boolean;
}

export type FeedbackValue = ChatFeedbackSubmit["value"];
export type FeedbackContext = Pick<TurnFeedbackInput, "feedbackSurface" | "terminalStatus" | "errorCode">;
