import { nonBlankText, nonEmptyText, openRecord, z } from "@korvane/protocol";
import type { InboxNotificationContext } from "../auth/sessionRecords.ts";

export const MAX_NOTIFICATION_MESSAGES = 20;
export const MAX_NOTIFICATION_TITLE_LENGTH = 200;
export const MAX_NOTIFICATION_SUMMARY_LENGTH = 500;

export const InboxNotificationMessage = openRecord({
  messageId: nonEmptyText,
  sessionId: nonEmptyText.optional(),
  title: nonBlankText.max(MAX_NOTIFICATION_TITLE_LENGTH),
  summary: z.string().trim().max(MAX_NOTIFICATION_SUMMARY_LENGTH),
  /** Milliseconds since the epoch. */
  createdAt: z.number().nonnegative(),
});
export type InboxNotificationMessage = z.infer<typeof InboxNotificationMessage>;

/** What the page tells the main process of the inbox, for the tray and the badge. */
export const InboxNotificationSnapshot = openRecord({
  unreadCount: z.int().nonnegative(),
  messages: z.array(InboxNotificationMessage).max(MAX_NOTIFICATION_MESSAGES),
});
export type InboxNotificationSnapshot = z.infer<typeof InboxNotificationSnapshot>;

/** A message that the user has clicked outside the window. It is held until the page acknowledges `operationId`. */
export interface InboxOpenTarget {
  operationId: string;
  messageId: string;
  sessionId?: string;
  context: InboxNotificationContext;
}
