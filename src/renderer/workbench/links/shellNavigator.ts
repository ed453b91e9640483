/*
 * Connects the navigator to this window: readiness and access are read from the stores, pages open
 * as tabs, chats open in the assistant panel, and a route that must wait goes into the app state.
 */
import { getSessionScope } from "../../shell/state/sessionScope.ts";
import { getAppState, useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { createAssistantPanelOpener } from "../assistant/createAssistantPanelOpener.ts";
import { layoutStorageKey } from "../layout/storedLayout.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { checkRouteAccess } from "./checkRouteAccess.ts";
import { createShellNavigator } from "./createShellNavigator.ts";

const { stashPendingRoute, consumePendingRoute } = useAppStateStore.getInitialState();

/** The window's navigator. It reads the stores at every call, so components and plain code share this one. */
export const shellNavigator = createShellNavigator({
  getAppState,
  // Hydrated tabs are not enough. The layout must also belong to the present session's scope, so
  // one loaded for another scope does not count.
  isRestored: () =>
    workspaceTabs().hydrated &&
    useWorkbenchLayoutBoundStore.getState().persistenceScopeKey === layoutStorageKey(getSessionScope()),
  stashPendingRoute,
  consumePendingRoute,
  workspaceOpener: { open: async (target) => openWorkspaceTarget(target) },
  assistantOpener: createAssistantPanelOpener(),
  // Without an access context the refusal has its own reason, which keeps "too early" apart from
  // "not allowed".
  canOpenRoute(route) {
    const { context } = getAppState().access;
    return context ? checkRouteAccess(route, context) : { allow: false, reason: "access-not-ready" };
  },
});
