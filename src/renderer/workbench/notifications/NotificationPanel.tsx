/*
 * Shows the panel's heading and, below it, either the unread rows or one of the loading, failed
 * and empty states. A hook joins the paged query with the ids marked in the store, and goes on
 * fetching while the pages so far hold no unread row but the count promises some. Once there are
 * rows, loading and failure are told below them, and the rows stay.
 */
import { BellIcon } from "@phosphor-icons/react/Bell";
import { useInfiniteQuery } from "@tanstack/react-query";
import { useEffect, useMemo } from "react";
import { sidebarTexts } from "../../i18n/sidebarTexts.ts";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { PopoverTitle } from "../../ui-kit/overlays/Popover.tsx";
import { markAllNotificationsRead } from "./markNotificationsRead.ts";
import { NotificationList } from "./NotificationList.tsx";
import { notificationsQuery } from "./notificationsQuery.ts";
import { useNotificationCenterStore } from "./useNotificationCenterStore.ts";

/** The unread notifications. It is mounted while its popover is open, and loads them again each time. */
export function NotificationPanel() {
  const { t } = useTranslation("common");
  const failureText = useTexts(sidebarTexts)("notificationsNotLoaded");
  const { query, unread, hasMoreToShow, loadMore } = useUnreadNotifications();
  // A retry under way counts as loading, so the old error isn't shown during it.
  const hasFailed = query.isError && !query.isFetching;
  // After a failed next page just that page is asked for again, and the loaded ones stay. Any
  // other failure fetches the query anew.
  const retry = () => (query.isFetchNextPageError ? loadMore() : query.refetch());

  function withoutRows() {
    if (hasFailed) return <FailedState className="min-h-40" title={failureText} onRetry={retry} />;
    // hasMoreToShow counts as loading, because the hook's effect is about to fetch. Without it the
    // empty state would flash between two pages.
    if (query.isFetching || hasMoreToShow)
      return <LoadingState text={t("loadingNotifications")} className="min-h-40" />;
    return <StatusPanel className="min-h-40" icon={<BellIcon />} description={t("noNewNotifications")} />;
  }

  return (
    <>
      <div className="flex h-12 shrink-0 items-center justify-between border-b pr-2 pl-4">
        <PopoverTitle className="font-semibold">{t("notifications")}</PopoverTitle>
        <Button
          size="sm"
          variant="ghost"
          className="text-xs"
          disabled={unread.length === 0}
          onClick={markAllNotificationsRead}
        >
          {t("markAllAsRead")}
        </Button>
      </div>
      {unread.length === 0 ? (
        withoutRows()
      ) : (
        <NotificationList notifications={unread} hasMoreToShow={hasMoreToShow} onLoadMore={loadMore}>
          {query.isFetchingNextPage && <LoadingState text={t("loadingMore")} className="py-3" />}
        </NotificationList>
      )}
      {unread.length > 0 && hasFailed && (
        <div
          role="alert"
          className="flex shrink-0 items-center justify-between border-t py-2 pr-2 pl-4 text-destructive"
        >
          {failureText}
          <Button size="sm" variant="outline" onClick={retry}>
            {t("retry")}
          </Button>
        </div>
      )}
    </>
  );
}

/** The service lists read ones too, so whole pages may have nothing to show. */
function useUnreadNotifications() {
  const query = useInfiniteQuery({ ...notificationsQuery, refetchOnMount: "always" });
  const markedIds = useNotificationCenterStore((center) => center.markedIds);
  const unreadCount = useNotificationCenterStore((center) => center.unreadCount);
  const { data, hasNextPage, isFetching, isError, fetchNextPage } = query;
  // Filtering by markedIds lets a row disappear at once, without another request.
  const unread = useMemo(
    () =>
      data?.pages.flatMap(({ items }) => items.filter(({ id, isRead }) => !isRead && !markedIds.includes(id))) ?? [],
    [data, markedIds],
  );
  const canLoadMore = hasNextPage && !isFetching;
  // An error stops the automatic loading, which would otherwise repeat a failing request over and
  // over; loadMore ignores the error, so a retry by hand still works. With 1 row found of 3 unread
  // it is true, and with 3 of 3 no further page is needed.
  const hasMoreToShow = canLoadMore && !isError && unread.length < unreadCount;

  // Fetches one page per run. A finished page without unread rows makes hasMoreToShow true again,
  // until a row turns up, the pages end or a request fails.
  useEffect(() => {
    if (hasMoreToShow && unread.length === 0) void fetchNextPage();
  }, [hasMoreToShow, unread, fetchNextPage]);

  return {
    query,
    unread,
    hasMoreToShow,
    // canLoadMore is as old as the last render, so several scroll events may get past it. With
    // cancelRefetch off, a later call joins the running fetch instead of starting it over.
    loadMore: () => void (canLoadMore && fetchNextPage({ cancelRefetch: false })),
  };
}
