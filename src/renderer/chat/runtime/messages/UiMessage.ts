import type {
  ChatMessage,
  ChatMessagePart,
  StreamCursor,
  TextPart,
  ThinkingPart,
  ToolCallPart,
  ToolResultPart,
} from "@korvane/protocol";

/** A message of the thread. One read from a snapshot has all the stored fields; a streamed one has few of them. */
export interface UiMessage extends Partial<Omit<ChatMessage, "role" | "parts" | "createdAt">> {
  id: string;
  role: ChatMessage["role"];
  logicalTurnId?: string;
  createdAt?: Date;
  /** Where in its session's events a streamed message began. */
  openedAt?: StreamCursor;
  parts: readonly UiMessagePart[];
}

export type UiMessagePart =
  | UiTextPart
  | UiThinkingPart
  | UiToolCallPart
  | UiToolResultPart
  | { type: "STATE_DELTA" | "state-delta" }
  | Exclude<ChatMessagePart, { type: "text" | "thinking" | "tool-call" | "tool-result" }>;

export interface UiTextPart extends Partial<TextPart> {
  type: "text";
  content: string;
}

export interface UiThinkingPart extends Partial<ThinkingPart> {
  type: "thinking";
  content: string;
  stepId?: string;
}

export interface UiToolCallPart extends Partial<Omit<ToolCallPart, "state" | "status">> {
  type: "tool-call";
  state?: string;
  status?: string;
  /** What the presentation rules test: absent means the call's own arguments, null switches the rules off. */
  conditionArguments?: string | null;
  result?: unknown;
  /** It was stopped at work, and may have taken effect. */
  isCutOff?: boolean;
}

export interface UiToolResultPart extends Partial<Omit<ToolResultPart, "state">> {
  type: "tool-result";
  state?: string;
  content?: string;
}
