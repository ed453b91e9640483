import type { ChatRunEventOf, StreamCursor } from "@korvane/protocol";

/** What the chat client folds. Each event names the message or part that it belongs to. */
export type ClientEvent =
  | { type: "RUN_STARTED" | "RUN_FINISHED" }
  /** A `refused` request never had a run, so the one that may be going on goes on. */
  | { type: "RUN_ERROR"; message: string; refused?: true }
  | { type: "TEXT_MESSAGE_START"; messageId: string; turnId?: string; openedAt?: StreamCursor }
  | { type: "TEXT_MESSAGE_CONTENT"; messageId: string; delta: string }
  | { type: "STEP_STARTED"; stepId: string; parentMessageId: string }
  | {
      type: "TOOL_CALL_START";
      toolCallId: string;
      toolCallName: string;
      parentMessageId: string;
      startedAt?: string;
      arguments?: string;
    }
  | ChatRunEventOf<
      | "TEXT_MESSAGE_END"
      | "REASONING_MESSAGE_CONTENT"
      | "REASONING_MESSAGE_END"
      | "TOOL_CALL_ARGS"
      | "TOOL_CALL_END"
      | "TOOL_CALL_RESULT"
    >;
