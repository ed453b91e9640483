import type { AuthExpiredReason } from "#shared/auth/sessionRecords.ts";
import { letAgentFollow, type Session, succeeds } from "./Session.ts";

/** Works without the network. A store that can't be cleared fails it, but only after everybody has been told. */
export function logOut(session: Session): Promise<void> {
  const { operations } = session;
  return session.transition(async () => {
    await succeeds(() => operations.closeBrowserRuntimes());
    await succeeds(async () => {
      const { login, context } = session.state;
      if (login) await operations.logoutSession(login.tokens.refreshToken, context?.companyId ?? null);
      operations.onLogoutSucceeded({ entry_source: "avatar_menu", logout_result: "success" });
    });
    try {
      await session.clear({ expired: false });
    } finally {
      await session.tellPages("auth:logout-complete", undefined);
      // Both leave at once, so that neither can arrive after the next sign-in.
      await letAgentFollow(() =>
        Promise.allSettled([session.pushToken(), session.unloadAgent({ reason: "auth.logout" })]),
      );
    }
  });
}

/** The identity service has ended the session. */
export function expire(session: Session, reason: AuthExpiredReason): Promise<void> {
  return session.transition(async () => {
    try {
      await session.clear({ expired: true });
    } finally {
      await succeeds(() => session.operations.closeBrowserRuntimes());
      // Closing browsers takes time, in which somebody may have signed in again.
      if (session.state.expired) {
        await session.tellPages("auth:expired", { reason });
        await letAgentFollow(() => session.pushToken());
      }
    }
  });
}
