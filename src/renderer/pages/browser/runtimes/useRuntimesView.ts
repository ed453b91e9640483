import { isSameContext } from "@korvane/protocol";
import { useEffect, useState } from "react";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";
import { NO_RUNTIMES, withEvent, withoutPluginIssues, withSnapshot } from "./RuntimesView.ts";

/** Follows the browsers, whoever opens or closes them. When the service closes a store, its row is stale too. */
export function useRuntimesView(scope: SessionScope, reloadStores: () => void) {
  const [view, setView] = useState(NO_RUNTIMES);
  useEffect(() => {
    let isFollowing = true;
    const isCurrent = () => isFollowing && isSameContext(scope, getSessionScope());
    const stop = window.browserModeAPI.onEvent((event) => {
      if (!isCurrent()) return;
      setView((held) => withEvent(held, event, scope.companyId));
      if (event.type === "runtime:closed" && event.closeReason) reloadStores();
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
