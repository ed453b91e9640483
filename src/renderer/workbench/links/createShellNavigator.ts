import type { AppState } from "../../shell/state/AppState.ts";
import type { AssistantTarget, OpenRouteResult, ShellRoute, WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import { deriveWorkbenchStatus } from "../../shell/state/workbenchStatus.ts";
import type { RouteDecision } from "./checkRouteAccess.ts";
import { isRoute } from "./NavigationParseError.ts";
import { type NavigationEntry, resolveNavigationEntry } from "./resolveNavigationEntry.ts";

export interface Opener<Target> {
  open(target: Target): Promise<OpenRouteResult>;
}

export interface ShellNavigatorDependencies {
  getAppState(): AppState;
  /** The stored tabs and layout of the signed-in company are back. */
  isRestored(): boolean;
  stashPendingRoute(route: ShellRoute): void;
  consumePendingRoute(channel: ShellRoute["channel"]): void;
  workspaceOpener: Opener<WorkspaceTarget>;
  assistantOpener: Opener<AssistantTarget>;
  /** No decision counts as a denial. */
  canOpenRoute(route: ShellRoute): RouteDecision | undefined;
}

export interface ShellNavigator {
  /** Holds the route when it comes too early; a later one of the same channel takes its place. */
  openEntry(entry: NavigationEntry): Promise<OpenRouteResult>;
  openRoute(route: ShellRoute): Promise<OpenRouteResult>;
  /** A route that can't be opened stays held. */
  replayPendingRoutes(): Promise<OpenRouteResult[]>;
}

const NOT_READY: OpenRouteResult = { ok: false, reason: "workbench-not-ready" };

export function createShellNavigator({
  getAppState,
  isRestored,
  stashPendingRoute,
  consumePendingRoute,
  workspaceOpener,
  assistantOpener,
  canOpenRoute,
}: ShellNavigatorDependencies): ShellNavigator {
  const isReady = () => deriveWorkbenchStatus(getAppState()).kind === "ready";
  /** The workbench can be ready seconds earlier. The agent's context then resets the chat, and what was stored comes back. */
  function isSettledFor({ channel }: ShellRoute): boolean {
    const { contextReady, agentTrouble } = getAppState();
    // An agent in trouble may come back in an hour, and no page should open over what the user is doing by then.
    return isReady() && isRestored() && (contextReady || (channel === "workspace" && agentTrouble !== null));
  }

  async function openEntry(entry: NavigationEntry): Promise<OpenRouteResult> {
    const route = resolveNavigationEntry(entry);
    if (!isRoute(route)) {
      return isReady() ? workspaceOpener.open({ kind: "error/404" }) : { ok: false, reason: "parse-failed" };
    }
    // Whoever clicks in the window must reach the settings also while the agent is down.
    const isClickOnPage = route.channel === "workspace" && ["navigation", "internal-link"].includes(entry.source);
    if (isClickOnPage ? isReady() : isSettledFor(route)) return openRoute(route);
    stashPendingRoute(route);
    return NOT_READY;
  }

  async function openRoute(route: ShellRoute): Promise<OpenRouteResult> {
    if (!isReady()) return NOT_READY;
    const decision = canOpenRoute(route) ?? { allow: false, reason: "permission-denied" };
    if (!decision.allow) {
      console.info("[shell-navigation] denied", { channel: route.channel, kind: route.target.kind, decision });
      return workspaceOpener.open({ kind: "error/403" });
    }
    return route.channel === "workspace" ? workspaceOpener.open(route.target) : assistantOpener.open(route.target);
  }

  async function replayPendingRoutes(): Promise<OpenRouteResult[]> {
    const results: OpenRouteResult[] = [];
    for (const channel of ["workspace", "assistant"] as const) {
      const held = () => getAppState().pendingNavigation[channel];
      const route = held();
      if (!route) continue;
      const result = isSettledFor(route) ? await openRoute(route) : NOT_READY;
      if (result.ok && held() === route) consumePendingRoute(channel);
      results.push(result.ok ? { ...result, reused: true } : result);
    }
    return results;
  }

  return { openEntry, openRoute, replayPendingRoutes };
}
