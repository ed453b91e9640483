import { ChatError } from "../chat/ChatError.ts";
import { nonBlankText, nonNegativeInteger } from "../checkKit.ts";
import { InboxEventRecord } from "../control/inboxRecords.ts";
import * as z from "../z.ts";
import { portMessage } from "./portMessage.ts";

/** A request failed as a whole; it gets no run. */
export const ChatErrorMessage = portMessage("chat-error", {
  requestId: nonBlankText,
  sessionId: nonBlankText.optional(),
  error: ChatError,
});
export type ChatErrorMessage = z.infer<typeof ChatErrorMessage>;

/** The reader must load the session's snapshot again. */
export const ChatResyncRequiredMessage = portMessage("chat-resync-required", {
  sessionId: nonBlankText,
  reason: z.enum(["cursor-expired", "sequence-gap", "server-restarted"]),
});
export type ChatResyncRequiredMessage = z.infer<typeof ChatResyncRequiredMessage>;

export const ChatDeliveryRejectedMessage = portMessage("chat-delivery-rejected", {
  requestId: nonBlankText,
  error: ChatError,
});
export type ChatDeliveryRejectedMessage = z.infer<typeof ChatDeliveryRejectedMessage>;

export const InboxPushMessage = portMessage("inbox-push", {
  messages: z.array(InboxEventRecord),
  unreadCount: nonNegativeInteger,
});
export type InboxPushMessage = z.infer<typeof InboxPushMessage>;

/** `reason` is "created" for a new unread message; any other reason is a change to messages already there. */
export const InboxChangedMessage = portMessage("inbox-changed", {
  reason: nonBlankText,
  messageId: nonBlankText.optional(),
});
export type InboxChangedMessage = z.infer<typeof InboxChangedMessage>;

/** The web console shows another text for this board from now on. */
export const BoardChangedMessage = portMessage("board-changed", { nodeId: nonBlankText });
export type BoardChangedMessage = z.infer<typeof BoardChangedMessage>;
