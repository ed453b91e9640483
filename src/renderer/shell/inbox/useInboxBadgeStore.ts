import { create } from "zustand";

interface InboxBadgeStore {
  unreadCount: number;
  /** Messages that have arrived since the inbox page last loaded its list. */
  pendingCount: number;
  /** Rises when messages have changed in any other way, for the list to load again. */
  mutationVersion: number;
  setUnreadCount(unreadCount: number): void;
  incrementUnreadCount(): void;
  addPending(): void;
  clearPending(): void;
  notifyMutation(): void;
  reset(): void;
}

export const useInboxBadgeStore = create<InboxBadgeStore>((set, get) => ({
  unreadCount: 0,
  pendingCount: 0,
  mutationVersion: 0,
  setUnreadCount: (unreadCount) => set({ unreadCount }),
  incrementUnreadCount: () => set({ unreadCount: get().unreadCount + 1 }),
  addPending: () => set({ pendingCount: get().pendingCount + 1 }),
  clearPending: () => set({ pendingCount: 0 }),
  notifyMutation: () => set({ mutationVersion: get().mutationVersion + 1 }),
  reset: () => set({ unreadCount: 0, pendingCount: 0 }),
}));
