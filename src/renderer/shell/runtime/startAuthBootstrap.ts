import type { AppContext, AuthSnapshot } from "@korvane/protocol";
import { IDLE_ACCESS, LOADING_ACCESS } from "../access/AccessSyncState.ts";
import { setCurrentAccessToken, setCurrentCompanyId } from "../http/heldSession.ts";
import { ANONYMOUS_SESSION, isSameSession } from "../state/AppState.ts";
import type { AppStateStore } from "../state/useAppStateStore.ts";
import { stopAll } from "../stopAll.ts";

interface AuthBootstrapOptions {
  authAPI: Window["authAPI"];
  sink: Pick<AppStateStore, "startBootstrap" | "completeBootstrap" | "failBootstrap" | "setSession" | "setAccess">;
}

/** What the main process has said so far. The token and the context come in separate messages, in either order. */
interface KnownSession {
  snapshot?: Pick<AuthSnapshot, "status" | "accessToken"> | null;
  context?: AppContext | null;
}

const SIGNED_OUT: KnownSession = { snapshot: null, context: null };

/** Mirrors the main process's session into the app state and the API clients. `ready` settles after the first read. */
export function startAuthBootstrap({ authAPI, sink }: AuthBootstrapOptions) {
  let known: KnownSession = {};
  let lastSession = ANONYMOUS_SESSION;
  let stopped = false;

  function learn(news: KnownSession): void {
    known = { ...known, ...news };
    const { snapshot, context } = known;
    const isLive = snapshot?.status === "authenticated" || snapshot?.status === "refreshing";
    const token = isLive && context ? (snapshot.accessToken ?? null) : null;
    const session = token !== null && context ? { authenticated: true, ...context } : ANONYMOUS_SESSION;
    setCurrentAccessToken(token);
    setCurrentCompanyId(session.companyId);
    if (isSameSession(session, lastSession)) return;
    lastSession = session;
    // Access goes first, so that nobody ever sees the new company with the old one's rights.
    sink.setAccess(session.authenticated ? LOADING_ACCESS : IDLE_ACCESS);
    sink.setSession(session);
  }

  sink.startBootstrap();
  const stopListening = stopAll(
    authAPI.onChanged((snapshot) => learn({ snapshot })),
    authAPI.onAppContext((context) => learn({ context })),
    authAPI.onExpired(() => learn(SIGNED_OUT)),
    authAPI.onLogoutComplete(() => learn(SIGNED_OUT)),
  );

  const ready = Promise.all([authAPI.getSnapshot(), authAPI.getAppContext()]).then(
    ([snapshot, context]) => {
      if (stopped) return;
      // What an event has said meanwhile is newer than this answer.
      learn({ snapshot, context, ...known });
      sink.completeBootstrap();
    },
    (error) => {
      if (stopped) return;
      console.error("[AppRuntime] the session could not be read", error);
      learn(SIGNED_OUT);
      sink.failBootstrap("bridge-unavailable");
    },
  );

  function stop(): void {
    stopped = true;
    stopListening();
    setCurrentAccessToken(null);
    setCurrentCompanyId(null);
  }
  return { ready, stop };
}
