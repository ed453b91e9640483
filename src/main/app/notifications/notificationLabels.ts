import type { InboxNotificationMessage } from "#shared/notifications/inboxNotifications.ts";

export function formatBadgeCount(count: number): string {
  if (count <= 0) return "";
  return count > 99 ? "99+" : String(count);
}

export function stripControlCharacters(text: string): string {
  return text.replace(/\p{Cc}+/gu, " ").trim();
}

/** A message's line in the tray menu and in the hover list. */
export function formatInboxNotificationBody({ title, summary }: InboxNotificationMessage): string {
  const cleanTitle = stripControlCharacters(title);
  return `${cleanTitle && `【${cleanTitle}】`}${stripControlCharacters(summary)}`;
}
