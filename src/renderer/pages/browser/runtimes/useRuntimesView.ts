import { isSameContext } from "@korvane/protocol";
import { useEffect, useState } from "react";
import { translate } from "../../../i18n/i18n.ts";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { NO_RUNTIMES, withEvent, withoutPluginIssues, withSnapshot } from "./RuntimesView.ts";

const CLOSE_REASON_TEXTS = {
  ACCOUNT_DELETED: "browser:browserEnvironmentDeletedClosed",
  PERMISSION_REVOKED: "browser:environmentPermissionRevokedClosed",
  SESSION_LIMIT_EXCEEDED: "browser:browserSessionLimitExceededClosed",
  PROXY_DEVICE_CHANGED: "browser:browserDeviceChangedClosed",
  PROXY_DEVICE_EXPIRED: "browser:browserDeviceExpiredClosed",
} as const;
/** The user was looking at the store's window, and has to find this one first. */
const CLOSE_REASON_SHOWN_MS = 15_000;

/** Follows the browsers, whoever opens or closes them. When the service closes a store, its row is stale too. */
export function useRuntimesView(scope: SessionScope, reloadStores: () => void) {
  const [view, setView] = useState(NO_RUNTIMES);
  useEffect(() => {
    let isFollowing = true;
    const isCurrent = () => isFollowing && isSameContext(scope, getSessionScope());
    const stop = window.browserModeAPI.onEvent((event) => {
      if (!isCurrent()) return;
      setView((held) => withEvent(held, event, scope.companyId));
      if (event.type !== "runtime:closed" || !event.closeReason) return;
      reloadStores();
      toast.error({ title: translate(CLOSE_REASON_TEXTS[event.closeReason]), duration: CLOSE_REASON_SHOWN_MS });
    });
    window.browserModeAPI.getSnapshot().then(
      (snapshot) => isCurrent() && setView((held) => withSnapshot(held, snapshot, scope.companyId)),
      // The events still tell of every change from now on.
      () => {},
    );
    return () => {
      isFollowing = false;
      stop();
    };
  }, [scope, reloadStores]);
  return {
    view,
    dismissFailure: () => setView((held) => ({ ...held, failure: null })),
    dismissPluginIssues: (storeId: string) => setView((held) => withoutPluginIssues(held, storeId)),
  };
}
