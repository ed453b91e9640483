import type {
  AuthorizationPreference,
  BiDashboardReference,
  ChatError,
  ChatReference,
  ChatRequestData,
  ChatRequestKind,
  ChatSessionMode,
  ChatTurnMode,
  RequestedSkill,
  WaitingAnswer,
} from "@korvane/protocol";

/** Whatever the user sends from a session: a message, answers to cards, a retry. */
export interface ChatSendPayload {
  /** As the agent reads it: a skill is "/" and its slug. */
  text: string;
  /** Others may have written some of it. */
  isPasted?: boolean;
  data: ChatRequestData;
  /** For showing the message and for drafts; never sent. */
  contentParts?: ComposerContentPart[];
  requestedSkills?: RequestedSkill[];
  references?: ChatReference[];
  sessionMode?: ChatSessionMode;
  requestedMode?: ChatTurnMode;
  /** Absent means a user message. */
  requestKind?: ChatRequestKind;
  waitingId?: string;
  waitingVersion?: number;
  answers?: WaitingAnswer[];
  regenerateFromTurnId?: string;
  biDashboard?: BiDashboardReference;
  /** Needed by the time of sending. */
  modelRef?: string;
  modelDisplayName?: string;
  /** Reaches the agent only with the first message of a new session. */
  authorizationPreference?: AuthorizationPreference;
  /** `send` fills it in when it is absent. */
  clientMessageId?: string;
  /** Set by `send`, in milliseconds. */
  sentAt?: number;
}

/** One of the items of the composer's content, in their order. */
export type ComposerContentPart =
  | { type: "text"; content: string }
  | { type: "skill"; id: string; skillId: string; slug: string }
  | { type: "fileRef"; referenceId: string }
  | ({ type: "bi-dashboard-ref"; partId: string } & BiDashboardReference);

/** The one request that a connection is about to send. */
export interface PendingChatRequest {
  payload: ChatSendPayload;
  requestId: string;
  /** Set once the agent has turned it down. */
  refusal?: ChatError;
}
