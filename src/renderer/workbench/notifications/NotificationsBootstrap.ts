import { CancelledError } from "@tanstack/react-query";
import { useEffect } from "react";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { useReadyScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { useWorkbenchStatus } from "../../shell/state/workbenchStatus.ts";
import { notificationsQuery } from "./notificationsQuery.ts";
import { startNotificationPolling } from "./startNotificationPolling.ts";
import { resetNotificationCenter } from "./useNotificationCenterStore.ts";

/** Keeps the notifications current while the workbench is ready. Nothing of one company is left for the next. */
export function NotificationsBootstrap(): null {
  const isReady = useWorkbenchStatus().kind === "ready";
  const scope = useSessionScope();
  const readyScope = useReadyScope();

  useEffect(() => {
    if (!isReady || !scope) return;
    const stopPolling = startNotificationPolling();
    return () => {
      stopPolling();
      queryClient.removeQueries({ queryKey: notificationsQuery.queryKey });
      resetNotificationCenter();
    };
  }, [isReady, scope]);

  // So that the panel opens filled. Any earlier, the agent's context would empty the cache again.
  useEffect(() => {
    if (!isReady || !readyScope) return;
    queryClient.fetchInfiniteQuery(notificationsQuery).catch((error) => {
      if (!(error instanceof CancelledError)) console.warn("Notification bootstrap failed", error);
    });
  }, [isReady, readyScope]);

  return null;
}
