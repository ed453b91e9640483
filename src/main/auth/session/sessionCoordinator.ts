import type { AuthSnapshot, EnsureFreshSessionInput, UnloadContextInput } from "@korvane/protocol";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import type { AgentContextEvents } from "./AgentContextKeeper.ts";
import { ensureFreshSession, finishRefreshing } from "./ensureFreshSession.ts";
import { Session } from "./Session.ts";
import type { Protection, SessionOperations } from "./SessionOperations.ts";
import { acceptSession, discardSession, type PreparedDesktopSession, prepareSession } from "./signIn.ts";
import { logOut } from "./signOut.ts";
import { switchCompany } from "./switchCompany.ts";

export type SessionCoordinator = ReturnType<typeof createSessionCoordinator>;

/** The one owner of the signed-in session. Stores, agent and pages agree on it, or nobody is signed in. */
export function createSessionCoordinator(operations: SessionOperations) {
  const session = new Session(operations);
  const protect: Protection = (change) => operations.withDraftSaveProtection(() => operations.runAuthWrite(change));

  return {
    getSnapshot: () => session.snapshot,
    getAppContext: () => session.state.context,
    getAccessToken: () => session.accessToken,
    getRefreshToken: () => session.state.login?.tokens.refreshToken ?? null,
    getNotificationContext: () => session.notificationContext,
    onNotificationContextChanged: (listener: (context: InboxNotificationContext | null) => void) =>
      session.notificationListeners.add(listener),

    restore: () => restore(session),
    ensureFreshSession: (input?: EnsureFreshSessionInput) => ensureFreshSession(session, input),
    finishRefreshing: () => finishRefreshing(session),

    prepareDesktopSession: (sessionId: string) => prepareSession(session, sessionId),
    discardPreparedDesktopSession: (prepared: PreparedDesktopSession) => discardSession(session, prepared),
    acceptPreparedDesktopSession: (prepared: PreparedDesktopSession) => protect(() => acceptSession(session, prepared)),
    acceptDesktopSession: (sessionId: string) =>
      protect(async () => acceptSession(session, await prepareSession(session, sessionId))),
    /** Rejects unless the identity service says that the signed-in account can work in that company. */
    async confirmCompany(companyId: string): Promise<void> {
      const { accessToken } = await ensureFreshSession(session, { reason: "confirm-company" });
      if (!accessToken) throw new Error("Nobody is signed in");
      await operations.confirmMembership(accessToken, companyId);
    },
    switchCompany: (companyId: string, options?: { force?: boolean }) =>
      protect(() => switchCompany(session, { companyId, force: options?.force })),
    logout: () => protect(() => logOut(session)),

    /** The agent's host tells it what the agent does, and hears from it how that goes. */
    agentContext: session.agent as AgentContextEvents,
    resyncCommittedContext: () => session.publish(),
    /** The first half of an account switch: the caller goes on with a sign-in or a resync. */
    unloadContext: (input: UnloadContextInput) => session.whileChanging(() => session.agent.unload(input)),
  };
}

/** Needs no network: a token that has run out is refreshed when somebody first asks for a fresh one. */
async function restore(session: Session): Promise<AuthSnapshot> {
  const { operations } = session;
  const [context, tokens] = await Promise.all([operations.readPersistedContext(), operations.readPersistedSession()]);
  if (context && tokens) {
    session.state = { login: { tokens }, context, expired: false };
    await session.tellPages("auth:changed", session.snapshot);
    await session.tellPages("appContext:switch", context);
    await session.publish();
  } else if (context || tokens) {
    await session.clear({ expired: false });
  }
  return session.snapshot;
}
