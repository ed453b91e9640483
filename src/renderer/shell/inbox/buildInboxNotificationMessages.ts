import { check, type InboxEventRecord } from "@korvane/protocol";
import {
  InboxNotificationMessage,
  MAX_NOTIFICATION_MESSAGES,
  MAX_NOTIFICATION_SUMMARY_LENGTH,
  MAX_NOTIFICATION_TITLE_LENGTH,
} from "#shared/notifications/inboxNotifications.ts";

/** The newest unread messages, in the form that the tray and the system's notifications can show. */
export function buildInboxNotificationMessages(records: InboxEventRecord[], fallbackTitle: string) {
  return records
    .filter(({ inboxStatus }) => inboxStatus === "unread")
    .map(({ id, sessionId, title, description, createdAt }) =>
      check(InboxNotificationMessage, {
        messageId: id,
        ...(sessionId && { sessionId }),
        title: cleanNotificationText(title, MAX_NOTIFICATION_TITLE_LENGTH) || fallbackTitle,
        summary: cleanNotificationText(description, MAX_NOTIFICATION_SUMMARY_LENGTH),
        createdAt: Date.parse(createdAt),
      }),
    )
    .flatMap((message) => (message.ok ? [message.value] : []))
    .sort((a, b) => b.createdAt - a.createdAt)
    .slice(0, MAX_NOTIFICATION_MESSAGES);
}

/** One line, cut between two characters and never through one. */
function cleanNotificationText(text: string, maxLength: number): string {
  const line = text.replace(/\p{Cc}+/gu, " ").trim();
  return line
    .slice(0, maxLength)
    .replace(/[\uD800-\uDBFF]$/, "")
    .trim();
}
