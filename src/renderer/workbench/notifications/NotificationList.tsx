/*
 * Shows the notifications in a scrolling list that asks for more near its end and keeps its place
 * when a row is marked as read. Scrolling and a change of the rows run the same check for the end.
 * The scroll position is noted in the notification center store after a scroll, a mark and a jump
 * to the top.
 */
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { useLatest } from "../../ui-kit/useLatest.ts";
import { markNotificationRead } from "./markNotificationsRead.ts";
import { NotificationItem } from "./NotificationItem.tsx";
import type { NotificationMessage } from "./notificationRecords.ts";
import { refreshLatestNotifications } from "./notificationsQuery.ts";
import {
  noteScrollPosition,
  updateNotificationCenter,
  useNotificationCenterStore,
} from "./useNotificationCenterStore.ts";

interface NotificationListProps {
  notifications: NotificationMessage[];
  /** More unread ones are known to exist, and nothing is loading. */
  hasMoreToShow: boolean;
  onLoadMore(): void;
  /** Below the last row. */
  children: ReactNode;
}

/**
 * In pixels. With 1000 px of rows in a view of 400, more are asked for from a scrollTop of 504 on,
 * as 1000 - 504 - 400 = 96.
 */
const LOAD_MORE_DISTANCE = 96;

export function NotificationList({ notifications, hasMoreToShow, onLoadMore, children }: NotificationListProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useRef<HTMLUListElement>(null);
  /** While the pointer is on the list it doesn't shrink: the popup, or the scroll position, would slide under it. */
  const [heldHeight, setHeldHeight] = useState<number>();

  // Measures the rows and not the scrollHeight, because a held height or the content below the
  // rows would move the end too far down.
  const loadMoreAtEnd = useLatest(() => {
    if (!scroller.current || !rows.current) return;
    const { scrollTop, clientHeight } = scroller.current;
    if (rows.current.offsetHeight - scrollTop - clientHeight <= LOAD_MORE_DISTANCE) onLoadMore();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number of rows moves the end
  useEffect(() => {
    // A list too short to scroll fires no scroll event, so without this check it would never ask
    // for its next page.
    if (hasMoreToShow) loadMoreAtEnd.current();
  }, [notifications, hasMoreToShow, loadMoreAtEnd]);

  function markRead(id: string, row: HTMLElement): void {
    const list = scroller.current;
    if (!list) return;
    const { scrollTop, scrollHeight } = list;
    // The part of the row above the visible edge, from 0 to its full height. A row at offset 100,
    // 60 high, with a scrollTop of 130 hides 30, so the list goes to 100. Otherwise the next row
    // would start 30 px above the edge.
    const hiddenAbove = Math.min(row.offsetHeight, Math.max(scrollTop - row.offsetTop, 0));
    const byKeyboard = row.querySelector(":focus-visible") !== null;
    const neighbour = row.nextElementSibling ?? row.previousElementSibling;
    // Focus moves while the row still exists, or it would be lost with it. preventScroll keeps the
    // position read above valid.
    if (byKeyboard) neighbour?.querySelector<HTMLElement>("[data-slot=mark-read]")?.focus({ preventScroll: true });
    // Renders the removal at once, so that the scroll position below is set on the shortened list.
    // This works because markNotificationRead changes the store before its first await.
    flushSync(() => {
      if (!byKeyboard) setHeldHeight(scrollHeight);
      void markNotificationRead(id);
    });
    list.scrollTop = scrollTop - hiddenAbove;
    // Read back from the element, since the browser limits the value to the range that can be
    // scrolled.
    noteScrollPosition(list.scrollTop);
  }

  function showLatest(): void {
    scroller.current?.scrollTo({ top: 0 });
    // Noted by hand, because the scroll event comes only after the refresh below has been started.
    noteScrollPosition(0);
    updateNotificationCenter({ newMessageCount: 0 });
    void refreshLatestNotifications();
  }

  return (
    <div className="relative flex min-h-0 flex-col" onPointerLeave={() => setHeldHeight(undefined)}>
      <NewNotificationsPill onClick={showLatest} />
      <div
        ref={scroller}
        data-slot="notification-list"
        className="relative max-h-100 overflow-y-auto [overflow-anchor:none]"
        onScroll={({ currentTarget }) => {
          noteScrollPosition(currentTarget.scrollTop);
          loadMoreAtEnd.current();
        }}
      >
        <div style={{ minHeight: heldHeight }}>
          <ul ref={rows}>
            {notifications.map((notification) => (
              <NotificationItem
                key={notification.id}
                notification={notification}
                onMarkRead={(row) => markRead(notification.id, row)}
              />
            ))}
          </ul>
          {children}
        </div>
      </div>
    </div>
  );
}

function NewNotificationsPill({ onClick }: { onClick(): void }) {
  const { t } = useTranslation("common");
  const count = useNotificationCenterStore((center) => center.newMessageCount);
  // The live region stays mounted at a count of 0, because screen readers announce changes within
  // a region that is already there.
  return (
    <div aria-live="polite" className="absolute top-2 left-1/2 z-10 -translate-x-1/2">
      {count > 0 && (
        <Button size="sm" className="rounded-full text-xs shadow-md" onClick={onClick}>
          <ArrowUpIcon size={12} weight="bold" />
          {t(count === 1 ? "viewNewNotificationWithCount" : "viewNewNotificationsWithCount", { count })}
        </Button>
      )}
    </div>
  );
}
