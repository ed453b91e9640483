import type { AuthExpiredReason } from "#shared/auth/sessionRecords.ts";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { type Session, succeeds } from "./Session.ts";

const IDENTITY_PATIENCE_MS = 3000;

/** Works without the network. A store that can't be cleared fails it, but only after everybody has been told. */
export function logOut(session: Session): Promise<void> {
  const { operations } = session;
  return session.transition(async () => {
    await succeeds(() => operations.closeBrowserRuntimes());
    if (await endAtIdentityService(session)) {
      await succeeds(() => operations.onLogoutSucceeded({ entry_source: "avatar_menu", logout_result: "success" }));
    }
    try {
      await session.clear({ expired: false });
    } finally {
      await session.tellPages("auth:logout-complete", undefined);
    }
  });
}

/** False when it fails or is slow. A slow request goes on unattended. */
function endAtIdentityService({ operations, state: { login, context } }: Session): Promise<boolean> {
  return raceWithTimeout(async () => {
    if (login) await operations.logoutSession(login.tokens.refreshToken, context?.companyId ?? null);
    return true;
  }, IDENTITY_PATIENCE_MS);
}

/** The identity service has ended the session. */
export function expire(session: Session, reason: AuthExpiredReason): Promise<void> {
  return session.transition(async () => {
    try {
      await session.clear({ expired: true });
    } finally {
      await succeeds(() => session.operations.closeBrowserRuntimes());
      // Closing browsers takes time, in which somebody may have signed in again.
      if (session.state.expired) await session.tellPages("auth:expired", { reason });
    }
  });
}
