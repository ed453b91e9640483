import { useEffect } from "react";
import { useWorkbenchState } from "../../shell/state/workbenchStatus.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { useWorkspaceTabsStore } from "../tabs/useWorkspaceTabsStore.ts";
import { shellNavigator } from "./shellNavigator.ts";

/** Offers the held routes to the navigator again whenever one of the things changes that they wait for. */
export function PendingNavigationReplay() {
  const { appState, canReplayPendingNavigation } = useWorkbenchState();
  const areTabsRestored = useWorkspaceTabsStore((store) => store.hydrated);
  const layoutKey = useWorkbenchLayoutBoundStore((store) => store.persistenceScopeKey);
  const isAgentDecided = appState.contextReady || appState.agentTrouble !== null;
  const canReplay = canReplayPendingNavigation && isAgentDecided && areTabsRestored;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the navigator reads layout and access by itself
  useEffect(() => {
    if (canReplay) void shellNavigator.replayPendingRoutes();
  }, [canReplay, appState.contextReady, layoutKey, appState.access.context]);
  return null;
}
