import { ChatSessionStatus, ChatSubmitKind, ChatTurnMode } from "../chat/chatStates.ts";
import { ChatRunEvent } from "../chat/runEvents.ts";
import { nonBlankText, positiveInteger, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** The envelope of one run event. Status, flags and `submitKind` are the session's after the event. */
export const ChatEventMessage = strictRecord({
  type: z.literal("chat-event"),
  requestId: nonBlankText,
  sessionId: nonBlankText,
  turnId: nonBlankText,
  logicalTurnId: nonBlankText.optional(),
  mode: ChatTurnMode.optional(),
  streamEpoch: nonBlankText.optional(),
  eventId: nonBlankText.optional(),
  /** 1, 2, 3 … without gaps within the session's epoch. Stream-control events stand outside the numbering. */
  seq: positiveInteger,
  timestamp: nonBlankText,
  sessionStatus: ChatSessionStatus,
  sessionUpdatedAt: nonBlankText,
  readonly: z.boolean(),
  canSend: z.boolean(),
  canStop: z.boolean(),
  submitKind: ChatSubmitKind,
  event: ChatRunEvent,
});
export type ChatEventMessage = z.infer<typeof ChatEventMessage>;
