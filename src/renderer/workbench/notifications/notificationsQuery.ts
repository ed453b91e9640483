import { infiniteQueryOptions } from "@tanstack/react-query";
import { queryClient } from "../../shell/operations/queryClient.ts";
import type { NotificationMessage } from "./notificationRecords.ts";
import { notificationsClient } from "./notificationsClient.ts";

export const notificationsQuery = infiniteQueryOptions({
  queryKey: ["notifications", "notification"],
  queryFn: ({ pageParam }) => notificationsClient.listMessages(pageParam),
  initialPageParam: undefined as number | undefined,
  getNextPageParam: ({ nextBeforeSeq }) => nextBeforeSeq,
  staleTime: 30_000,
  // The panel offers Retry at once, and its list doesn't change under a reader.
  retry: false,
  refetchOnWindowFocus: false,
});

const { queryKey } = notificationsQuery;

export function loadedNotifications(): NotificationMessage[] {
  return queryClient.getQueryData(queryKey)?.pages.flatMap(({ items }) => items) ?? [];
}

/** Goes back to the first page, and loads it again. A failure is the query's to show. */
export async function refreshLatestNotifications(): Promise<void> {
  queryClient.setQueryData(
    queryKey,
    (data) => data && { pages: data.pages.slice(0, 1), pageParams: data.pageParams.slice(0, 1) },
  );
  await queryClient.invalidateQueries({ queryKey, refetchType: "all" });
}
