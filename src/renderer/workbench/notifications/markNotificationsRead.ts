/*
 * Marks notifications as read in the store first and at the service afterwards. Both exported
 * functions pick the loaded unread ids, apply them through one helper and keep the undo it returns
 * for a failed request. The loaded pages aren't changed: a mark is an id kept beside them, and an
 * undo removes it again.
 */
import { sidebarText } from "../../i18n/sidebarTexts.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import type { NotificationMessage } from "./notificationRecords.ts";
import { notificationsClient } from "./notificationsClient.ts";
import { loadedNotifications } from "./notificationsQuery.ts";
import { notificationCenter, updateNotificationCenter } from "./useNotificationCenterStore.ts";

export async function markNotificationRead(id: string): Promise<void> {
  const ids = unreadIds((message) => message.id === id);
  // Runs before the first await, which the list relies on to remove the row within one synchronous
  // render. A message that isn't loaded or is already marked gives no ids and takes 0 off the
  // count.
  const undo = markAtOnce(ids, ids.length);
  try {
    await notificationsClient.markRead(id, notificationCenter().deviceId);
    trackTelemetryEvent("notification_mark_read", { notification_id: id });
  } catch (error) {
    undo();
    console.warn("Failed to mark notification as read", error);
  }
}

/** Marks what is listed, also while no events can be read. What has arrived since, and isn't listed yet, stays unread. */
export async function markAllNotificationsRead(): Promise<void> {
  const { unreadCount, lastSeq, deviceId } = notificationCenter();
  // The count can be 0 while unread rows are listed, when events can't be read, so both are
  // checked before giving up.
  if (unreadCount === 0 && unreadIds(() => true).length === 0) return;
  // With a lastSeq of 0 and rows 1 and 2 listed this is 2, so the listed rows are covered even if
  // no event was seen.
  const untilSeq = Math.max(lastSeq, ...loadedNotifications().map(({ seq }) => seq));
  const undo = markAtOnce(
    unreadIds(({ seq }) => seq <= untilSeq),
    unreadCount,
  );
  updateNotificationCenter({ newMessageCount: 0 });
  try {
    await notificationsClient.markAllRead(untilSeq, deviceId);
    trackTelemetryEvent("notification_mark_all_read", {});
  } catch (error) {
    if (undo()) toast.error(sidebarText("notificationsNotMarked"));
    console.warn("Failed to mark all notifications as read", error);
  }
}

function unreadIds(isMeant: (message: NotificationMessage) => boolean): string[] {
  const { markedIds } = notificationCenter();
  return loadedNotifications()
    .filter((message) => !message.isRead && !markedIds.includes(message.id) && isMeant(message))
    .map(({ id }) => id);
}

/**
 * Gives the function that takes back just this change: others may have been made, and have succeeded, meanwhile. It
 * gives false when somebody else is signed in by then.
 */
function markAtOnce(ids: string[], count: number): () => boolean {
  const { generation, markedIds, unreadCount } = notificationCenter();
  // What is really taken off, so the count stays at 0 or above and the undo adds back the same
  // amount: 2 marked at a count of 0 takes 0 and returns 0.
  const taken = Math.min(count, unreadCount);
  updateNotificationCenter({ markedIds: [...markedIds, ...ids], unreadCount: unreadCount - taken });
  return () => {
    const now = notificationCenter();
    if (now.generation !== generation) return false;
    const others = now.markedIds.filter((id) => !ids.includes(id));
    updateNotificationCenter({ markedIds: others, unreadCount: now.unreadCount + taken });
    return true;
  };
}
