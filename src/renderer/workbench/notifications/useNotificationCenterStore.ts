import { create } from "zustand";

interface NotificationCenter {
  /** Names this window to the service. */
  deviceId: string;
  /** Rises with every reset, so that a late answer for the company before is known as such. */
  generation: number;
  unreadCount: number;
  /** The highest event that was seen. */
  lastSeq: number;
  /** What the user has marked here. Kept beside the list, which a load that began earlier would overwrite. */
  markedIds: readonly string[];
  panelOpen: boolean;
  /** How many have arrived that the open panel doesn't show yet. */
  newMessageCount: number;
  viewport: { scrollTop: number; lastInteractedAt: number | null };
}

const IDLE_MS = 60_000;

const CLOSED = { panelOpen: false, newMessageCount: 0, viewport: { scrollTop: 0, lastInteractedAt: null } };
const EMPTY = { ...CLOSED, unreadCount: 0, lastSeq: 0, markedIds: [] };

export const useNotificationCenterStore = create<NotificationCenter>(() => ({
  ...EMPTY,
  deviceId: crypto.randomUUID(),
  generation: 0,
}));

export const { getState: notificationCenter, setState: updateNotificationCenter } = useNotificationCenterStore;

export function setPanelOpen(open: boolean): void {
  updateNotificationCenter(open ? { panelOpen: true } : CLOSED);
}

export function noteScrollPosition(scrollTop: number): void {
  updateNotificationCenter({ viewport: { scrollTop, lastInteractedAt: Date.now() } });
}

/** Only a list that nobody is reading may change by itself. */
export function shouldRefreshNotificationsInPlace(): boolean {
  const { scrollTop, lastInteractedAt } = notificationCenter().viewport;
  return scrollTop === 0 && (lastInteractedAt === null || Date.now() - lastInteractedAt >= IDLE_MS);
}

export function resetNotificationCenter(): void {
  updateNotificationCenter(({ generation }) => ({ ...EMPTY, generation: generation + 1 }));
}
