import type { AppContext } from "@korvane/protocol";
import { useMemo } from "react";
import type { Session } from "./AppState.ts";
import { getAppState, useAppState } from "./useAppStateStore.ts";

/** The signed-in account and company. Compare two with `isSameContext`. */
export type SessionScope = AppContext;

export function scopeOf({ authenticated, accountId, companyId }: Session): SessionScope | null {
  return authenticated && accountId?.trim() && companyId?.trim() ? { accountId, companyId } : null;
}

export function getSessionScope(): SessionScope | null {
  return scopeOf(getAppState().session);
}

/** The same object for as long as account and company stay. */
export function useSessionScope(): SessionScope | null {
  const session = useAppState((appState) => appState.session);
  return useMemo(() => scopeOf(session), [session]);
}

/** The scope while the agent serves it to this window, else null. */
export function useReadyScope(): SessionScope | null {
  const scope = useSessionScope();
  return useAppState(({ contextReady }) => contextReady) ? scope : null;
}
