/*
 * Turns a desktop login into the committed session in two steps. Preparing exchanges the login for
 * tokens and looks up the account without touching the session, so the result can wait, be
 * discarded or be accepted. Accepting runs as one transition: get living tokens, close browsers if
 * the context changes, move the agent, commit, then tell the pages. An error while somebody is
 * signed in leaves the old session or rolls back to it.
 */
import type { z } from "@korvane/protocol";
import {
  AppContext,
  type AuthSnapshot,
  checked,
  isSameContext,
  nonBlankText,
  nonNegativeInteger,
  strictRecord,
} from "@korvane/protocol";
import { activates } from "#shared/agent/activates.ts";
import { AgentRefusedError } from "#shared/agent/agentErrors.ts";
import type { PersistedSession } from "../stores/sessionFileStore.ts";
import { rollBack } from "./rollBack.ts";
import { type Session, succeeds } from "./Session.ts";

/** A login that has been exchanged but not committed. */
export const PreparedDesktopSession = strictRecord({
  sessionId: nonBlankText,
  accessToken: nonBlankText,
  refreshToken: nonBlankText,
  accessTokenExpiresAt: nonNegativeInteger,
  appContext: AppContext,
});
export type PreparedDesktopSession = z.infer<typeof PreparedDesktopSession>;

/** Changes nothing here. */
export async function prepareSession({ operations }: Session, sessionId: string): Promise<PreparedDesktopSession> {
  const { accessToken, refreshToken, expiresInSeconds, companyId } = await operations.exchangeSession(sessionId);
  // Counted from the local clock after the exchange: at 1,000,000 ms, a lifetime of 3600 s ends at
  // 4,600,000.
  const accessTokenExpiresAt = operations.now() + expiresInSeconds * 1000;
  operations.logEvent("auth.debug.exchange.tokens", { expiresInSeconds, companyId });
  // Without a company there is neither an account lookup nor a context, so nothing can be
  // prepared.
  if (!companyId) throw new Error("auth.exchange did not return a companyId");
  const { accountId } = await operations.fetchMe(accessToken, companyId);
  const appContext = { accountId, companyId };
  return checked(PreparedDesktopSession, { sessionId, accessToken, refreshToken, accessTokenExpiresAt, appContext });
}

/**
 * A logout that fails is passed over, since the login was never committed. Malformed input still
 * rejects, because it is checked outside `succeeds`.
 */
export async function discardSession({ operations }: Session, given: PreparedDesktopSession): Promise<void> {
  const { refreshToken, appContext } = checked(PreparedDesktopSession, given);
  await succeeds(() => operations.logoutSession(refreshToken, appContext.companyId));
}

/**
 * Input is checked before the transition begins, so a malformed login disturbs nobody. The pages
 * are told last and never hear of a login that was rolled back.
 */
export async function acceptSession(session: Session, given: PreparedDesktopSession): Promise<AuthSnapshot> {
  const prepared = checked(PreparedDesktopSession, given);
  const { appContext } = prepared;
  return session.transition(async () => {
    const tokens = await livingTokens(session, prepared);
    const { context } = session.state;
    // Signing in again to the same account and company leaves the browsers open; with nobody
    // signed in there is no old context to close them for.
    if (context && !isSameContext(context, appContext)) await session.operations.closeBrowserRuntimes();
    const isAgentThere = await activateAgent(session, appContext);
    await commit(session, { tokens, context: appContext, isAgentThere });

    session.operations.confirmAgentContextReady();
    await session.tellPages("auth:changed", session.snapshot);
    await session.tellPages("appContext:switch", appContext);
    return session.snapshot;
  });
}

/** A prepared session may have waited for the user's word until its access token ran out. */
async function livingTokens(session: Session, prepared: PreparedDesktopSession): Promise<PersistedSession> {
  const { accessToken, accessTokenExpiresAt, refreshToken, appContext } = prepared;
  const now = session.operations.now();
  // A token that ends exactly now counts as run out: with an end at 5000 it is used at 4999 and
  // refreshed at 5000.
  if (accessTokenExpiresAt > now) return { accessToken, accessTokenExpiresAt, refreshToken, updatedAt: now };
  return session.tokensFrom(await session.operations.refreshSession(refreshToken, appContext.companyId));
}

/**
 * With somebody signed in, an agent that can't follow keeps them where they are. With nobody, it must not lock the
 * person out: only from inside can they read why, or go to another company.
 */
async function activateAgent(session: Session, context: AppContext): Promise<boolean> {
  try {
    // Runs may have outlived an expired session. Nobody could be asked about them, or reach them to stop them.
    const result = await session.agent.switchTo(session.state.expired ? { ...context, force: true } : context);
    // A refusal, or an answer for another context, takes the same way as a lost answer.
    if (!activates(result, context)) throw new AgentRefusedError(result);
    return true;
  } catch (error) {
    // Nothing has been committed yet, so rethrowing leaves the stored session as it was. The
    // `false` makes the commit skip the agent's token.
    if (session.state.context) throw error;
    return false;
  }
}

async function commit(
  session: Session,
  { tokens, context, isAgentThere }: { tokens: PersistedSession; context: AppContext; isAgentThere: boolean },
): Promise<void> {
  const { operations, state: previous } = session;
  try {
    // Both writes and the change in memory share one turn. State comes last, so after a failed
    // write it still holds the previous login.
    await session.writeInTurn(async () => {
      await operations.writePersistedSession(tokens);
      await operations.writePersistedContext(context);
      session.state = { login: { tokens }, context, expired: false };
    });
    // Has to follow the new state: the call is handed no token.
    if (isAgentThere) await session.agent.bindToken();
  } catch (error) {
    // Both parts have to go back, unlike in a company switch, which changes only the context.
    const outcome = await rollBack(session, previous, "tokens-and-context");
    operations.logEvent("auth.session_commit.rollback", { ...outcome, hadCommittedContext: previous.context !== null });
    throw error;
  }
}
