/*
 * Reduces the app state to the single status that decides what the window shows.
 * `deriveWorkbenchStatus` asks its questions in a fixed order and the first that applies wins:
 * start-up, then sign-in, then access. The hooks feed it from the app state and the company switch
 * store, so the status is derived anew and never stored.
 */
import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import type { AccessSyncState } from "../access/AccessSyncState.ts";
import { evaluateAccessContext } from "../access/evaluateAccessContext.ts";
import type { AppState, BootstrapError } from "./AppState.ts";
import { scopeOf } from "./sessionScope.ts";
import { useAppState } from "./useAppStateStore.ts";
import { useCompanySwitchStore } from "./useCompanySwitchStore.ts";

export type WorkspaceBlockReason =
  "access-unavailable" | "access-invalid-response" | "account-inactive" | "member-inactive" | "company-inactive";

export type WorkbenchStatus =
  | { kind: "boot" | "signing-in" | "auth" | "switching-company" | "offline" | "ready" }
  | { kind: "blocked"; reason: WorkspaceBlockReason }
  | { kind: "fatal"; reason: BootstrapError };

export function deriveWorkbenchStatus(
  { bootstrap, session, access, signingIn }: AppState,
  { switchingCompany = false } = {},
): WorkbenchStatus {
  const { started, bridgeReady, restoreReady, configReady, lastError } = bootstrap;
  // An authenticated session with a blank account or company has no scope, and so ends up at
  // "auth".
  const signedIn = scopeOf(session) !== null;
  if (lastError) return { kind: "fatal", reason: lastError };
  if (!(started && bridgeReady && restoreReady && configReady)) return { kind: "boot" };
  // A sign-in is over with the first word on access, good or bad: a failure mustn't wait for the time limit.
  if (signingIn && (!signedIn || access.status === "idle" || access.status === "loading"))
    return { kind: "signing-in" };
  if (!signedIn) return { kind: "auth" };
  if (access.status === "idle") return { kind: "boot" };
  // Loading decides before the context is looked at, so the status isn't "ready" during a load,
  // whatever is held.
  if (access.status === "loading") return { kind: switchingCompany ? "switching-company" : "boot" };
  // A network error without a context is "offline"; with one, the context is judged below as if
  // nothing had failed.
  if (access.status === "error" && !access.context && access.syncFailureKind === "network") return { kind: "offline" };
  const reason = getWorkspaceBlockReason(access);
  return reason ? { kind: "blocked", reason } : { kind: "ready" };
}

/** A failed refresh that still has the last good context blocks nothing. */
export function getWorkspaceBlockReason(access: AccessSyncState): WorkspaceBlockReason | null {
  if (!access.context) {
    if (access.status === "idle" || access.status === "loading") return null;
    // A network failure ends here as "access-unavailable" for direct callers;
    // `deriveWorkbenchStatus` has already turned it into "offline".
    return access.syncFailureKind === "schema" ? "access-invalid-response" : "access-unavailable";
  }
  const verdict = evaluateAccessContext(access.context);
  if (verdict.ok) return null;
  const { reason } = verdict;
  // These two have no description of their own and share the reason that offers a retry. The
  // others pass through under the same name.
  return reason === "invalid-context" || reason === "unauthenticated" ? "access-unavailable" : reason;
}

export function useWorkbenchStatus(): WorkbenchStatus {
  const switchingCompany = useCompanySwitchStore((store) => store.switchingTargetCompanyId !== null);
  // Each derivation makes a new object. `useShallow` keeps the former one while `kind` and
  // `reason` are equal, which spares needless renders.
  return useAppState(useShallow((appState) => deriveWorkbenchStatus(appState, { switchingCompany })));
}

/**
 * Reads the whole record, so its component draws again at every change of the app state. Held
 * routes may be replayed only once the status is "ready", since before that there is no workbench
 * to open them in.
 */
export function useWorkbenchState() {
  const appState = useAppState((all) => all);
  const workbench = useWorkbenchStatus();
  return useMemo(() => {
    const { workspace, assistant } = appState.pendingNavigation;
    return {
      appState,
      workbench,
      canReplayPendingNavigation: workbench.kind === "ready" && !!(workspace || assistant),
    };
  }, [appState, workbench]);
}
