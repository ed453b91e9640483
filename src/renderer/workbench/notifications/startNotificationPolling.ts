/*
 * Keeps the notification center up to date by polling. A first call and then a timer start a
 * round, which reads the events after the stored `lastSeq`, applies them to the store,
 * acknowledges them and goes on while the service has more. An open panel either reloads its list
 * or counts what it doesn't show yet.
 */
import type { NotificationEventsPage } from "./notificationRecords.ts";
import { notificationsClient } from "./notificationsClient.ts";
import { refreshLatestNotifications } from "./notificationsQuery.ts";
import {
  notificationCenter,
  shouldRefreshNotificationsInPlace,
  updateNotificationCenter,
} from "./useNotificationCenterStore.ts";

const POLL_INTERVAL_MS = 30_000;

/** Asks for the news at once and then regularly. Returns the function that stops it. */
export function startNotificationPolling(): () => void {
  let isStopped = false;
  let isPolling = false;

  async function readEvents(): Promise<void> {
    const sinceSeq = notificationCenter().lastSeq;
    const page = await notificationsClient.listEvents(sinceSeq);
    // Stopping doesn't recall a request under way, so its answer is dropped here instead.
    if (isStopped) return;
    await applyEvents(page);
    if (isStopped) return;
    await notificationsClient.acknowledge(page.events.map(({ seq }) => seq));
    // A service whose number doesn't rise would be asked the same for ever.
    if (!isStopped && page.hasMore && page.events.length > 0 && page.latestSeq > sinceSeq) await readEvents();
  }

  async function poll(): Promise<void> {
    // A round that outlasts the interval isn't joined by a second one, which could read the same
    // events again.
    if (isPolling) return;
    isPolling = true;
    // Caught here so that the flag falls after a failure too; otherwise no later round would
    // start.
    await readEvents().catch((error) => console.warn("Notification polling failed", error));
    isPolling = false;
  }

  void poll();
  const timer = setInterval(poll, POLL_INTERVAL_MS);
  return () => {
    isStopped = true;
    clearInterval(timer);
  };
}

async function applyEvents({ events, unreadCount, latestSeq }: NotificationEventsPage): Promise<void> {
  const { lastSeq, panelOpen, newMessageCount } = notificationCenter();
  // An answer with a lower number can't move the mark back: 12 stored and 9 received leave 12.
  updateNotificationCenter({ unreadCount, lastSeq: Math.max(lastSeq, latestSeq) });
  const arrived = events.filter((event) => event.type === "new_message" && event.channel === "notification").length;
  if (arrived === 0 || !panelOpen) return;
  if (!shouldRefreshNotificationsInPlace())
    return updateNotificationCenter({ newMessageCount: newMessageCount + arrived });
  await refreshLatestNotifications();
  updateNotificationCenter({ newMessageCount: 0 });
}
