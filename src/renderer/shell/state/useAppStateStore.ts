/*
 * Holds the one `AppState` record and the ways to read it, from components and from other code.
 * Actions put a changed copy in place of the record, so slices that they don't touch keep their
 * identity and their listeners stay quiet. Some actions also adjust related fields in the same
 * step, so that no listener sees a session with the readiness of the one before it.
 */
import { create } from "zustand";
import type { AccessSyncState } from "../access/AccessSyncState.ts";
import { type AppState, type BootstrapError, INITIAL_APP_STATE, isSameSession, type Session } from "./AppState.ts";
import type { ShellRoute } from "./ShellRoute.ts";

export interface AppStateStore {
  appState: AppState;
  startBootstrap(): void;
  completeBootstrap(): void;
  failBootstrap(error: BootstrapError): void;
  setSession(session: Session): void;
  setAccess(access: AccessSyncState): void;
  setAgentReady(agentReady: boolean): void;
  setContextReady(contextReady: boolean): void;
  setAgentTrouble(agentTrouble: AppState["agentTrouble"]): void;
  setSigningIn(signingIn: boolean): void;
  dismissColdStartMask(): void;
  stashPendingRoute(route: ShellRoute): void;
  consumePendingRoute(channel: ShellRoute["channel"]): void;
}

export const useAppStateStore = create<AppStateStore>((set, get) => {
  const now = () => get().appState;
  // Merges at the top level only: a nested record such as `bootstrap` must be passed whole.
  const change = (changes: Partial<AppState>) => set({ appState: { ...now(), ...changes } });
  // Starting and completing both clear `lastError`, without which a new attempt would still show
  // as "fatal".
  const bootstrapAt = (done: boolean) =>
    change({ bootstrap: { started: true, bridgeReady: done, restoreReady: done, configReady: done, lastError: null } });
  // There is one place per channel: a second workspace route replaces the first and leaves the
  // assistant's alone.
  const holdRoute = (channel: ShellRoute["channel"], route: ShellRoute | null) =>
    change({ pendingNavigation: { ...now().pendingNavigation, [channel]: route } });

  return {
    appState: INITIAL_APP_STATE,
    startBootstrap: () => bootstrapAt(false),
    completeBootstrap: () => bootstrapAt(true),
    failBootstrap: (lastError) => change({ bootstrap: { ...now().bootstrap, started: true, lastError } }),
    setSession: (session) => {
      // The served context belongs to the former account and company, so a real change drops it.
      // An equal session must change nothing, or it would take away a context that is still good.
      if (!isSameSession(session, now().session)) change({ session, contextReady: false });
    },
    setAccess: (access) => change({ access }),
    // A process that is up doesn't yet serve a context, so true leaves `contextReady` as it was,
    // while false clears it.
    setAgentReady: (agentReady) => change({ agentReady, contextReady: agentReady && now().contextReady }),
    // A served context implies a running agent. Losing the context says nothing about the process,
    // so false leaves `agentReady` alone.
    setContextReady: (contextReady) =>
      change({
        contextReady,
        ...(contextReady && { agentReady: true, agentEverReady: true, coldStartMaskDismissed: false }),
      }),
    // The mask would hide the way to another company, and must not return with every retry.
    setAgentTrouble: (agentTrouble) => change({ agentTrouble, ...(agentTrouble && { coldStartMaskDismissed: true }) }),
    setSigningIn: (signingIn) => change({ signingIn }),
    dismissColdStartMask: () => change({ coldStartMaskDismissed: true }),
    stashPendingRoute: (route) => holdRoute(route.channel, route),
    consumePendingRoute: (channel) => holdRoute(channel, null),
  };
});

export function getAppState(): AppState {
  return useAppStateStore.getState().appState;
}

/** One slice of the app state; the component draws again when that slice changes. */
export function useAppState<Slice>(select: (appState: AppState) => Slice): Slice {
  // Slices are compared by identity. A selector that builds a new object each time needs
  // `useShallow`, as in `useWorkbenchStatus`.
  return useAppStateStore(({ appState }) => select(appState));
}

/** The same for code outside components. Returns the function that stops listening. */
export function onDidChangeAppState<Slice>(
  select: (appState: AppState) => Slice,
  listener: (slice: Slice) => void,
): () => void {
  // The listener isn't told the present slice on subscribing, only later changes; read it with
  // `getAppState` if it matters.
  return useAppStateStore.subscribe((current, previous) => {
    const slice = select(current.appState);
    if (slice !== select(previous.appState)) listener(slice);
  });
}
