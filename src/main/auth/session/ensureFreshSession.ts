import { type AuthSnapshot, checked, EnsureFreshSessionInput } from "@korvane/protocol";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { AuthApiError, type AuthTokenResponse, terminalReasonOf } from "../identityClient.ts";
import type { Login, Session } from "./Session.ts";
import { expire } from "./signOut.ts";

const DEFAULT_MIN_VALID_MS = 60_000;
const QUIT_WAIT_MS = 4000;

/**
 * One refresh at a time, shared by all who ask: a refresh token works once. It never waits for a transition,
 * because the agent may need a token to finish one.
 */
export async function ensureFreshSession(session: Session, input?: EnsureFreshSessionInput): Promise<AuthSnapshot> {
  const given = checked(EnsureFreshSessionInput, input ?? {});
  const { forceRefresh = false, minValidForMs = DEFAULT_MIN_VALID_MS, reason = "main-timer" } = given;
  const { login } = session.state;
  if (!login || session.isClosed) return session.snapshot;

  const { accessToken, accessTokenExpiresAt, updatedAt } = login.tokens;
  const now = session.operations.now();
  // Once the clock has been put back to before the token came, it doesn't tell when that ends.
  const isFresh = accessToken && updatedAt <= now && (accessTokenExpiresAt ?? 0) - now > minValidForMs;
  if (isFresh && !forceRefresh) return session.snapshot;

  login.refresh ??= {
    answered: false,
    outcome: refresh(session, login, reason)
      .finally(() => {
        login.refresh = undefined;
      })
      .then(() => session.snapshot),
  };
  return login.refresh.outcome;
}

/** A process that ends under a refresh leaves a spent token in the file, and the next run would be signed out. */
export async function finishRefreshing(session: Session): Promise<void> {
  session.isClosed = true;
  const running = session.state.login?.refresh;
  if (running) await raceWithTimeout(() => running.outcome, QUIT_WAIT_MS);
}

async function refresh(session: Session, login: Login, reason: string): Promise<void> {
  const { operations } = session;
  const isUnchanged = session.watch();
  operations.logEvent("auth.refresh.started", { reason });
  try {
    const companyId = session.state.context?.companyId ?? null;
    await commit(session, login, await operations.refreshSession(login.tokens.refreshToken, companyId));
  } catch (error) {
    // The refusal may concern a company or an account that has been left meanwhile.
    if (!isUnchanged()) return;
    const expiredReason = terminalReasonOf(error);
    if (expiredReason && error instanceof AuthApiError) {
      operations.logEvent("auth.refresh.failed", { reason, errorCode: error.code, terminal: true });
      return expire(session, expiredReason);
    }
    operations.logEvent("auth.refresh.failed", { reason, terminal: false });
    throw error;
  }
}

/** The old refresh token is spent, so the new one is kept and handed on even when it can't be stored. */
async function commit(session: Session, login: Login, answer: AuthTokenResponse): Promise<void> {
  login.tokens = session.tokensFrom(answer);
  if (login.refresh) login.refresh.answered = true;
  try {
    if (session.state.login !== login) return;
    await session.storeTokens();
    const { accessTokenExpiresAt } = login.tokens;
    session.operations.logEvent("auth.refresh.succeeded", { accessTokenExpiresAt, rotatedRt: true });
  } finally {
    login.unpublished = true;
    await session.publish();
  }
}
