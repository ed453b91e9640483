import {
  AppContext,
  type AuthSnapshot,
  checked,
  isSameContext,
  nonBlankText,
  nonNegativeInteger,
  strictRecord,
} from "@korvane/protocol";
import type * as z from "zod";
import { activates } from "#shared/agent/activates.ts";
import type { PersistedSession } from "../stores/sessionFileStore.ts";
import { rollBack } from "./rollBack.ts";
import { letAgentFollow, type Session, succeeds } from "./Session.ts";

/** A login that has been exchanged but not committed. */
export const PreparedDesktopSession = strictRecord({
  sessionId: nonBlankText,
  accessToken: nonBlankText,
  refreshToken: nonBlankText,
  accessTokenExpiresAt: nonNegativeInteger,
  appContext: AppContext,
});
export type PreparedDesktopSession = z.infer<typeof PreparedDesktopSession>;

export const AGENT_MISMATCH_MESSAGE = "The agent context did not activate the requested account.";

/** Changes nothing here. */
export async function prepareSession({ operations }: Session, sessionId: string): Promise<PreparedDesktopSession> {
  const { accessToken, refreshToken, expiresInSeconds, companyId } = await operations.exchangeSession(sessionId);
  const accessTokenExpiresAt = operations.now() + expiresInSeconds * 1000;
  operations.logEvent("auth.debug.exchange.tokens", { expiresInSeconds, companyId });
  if (!companyId) throw new Error("auth.exchange did not return a companyId");
  const { accountId } = await operations.fetchMe(accessToken, companyId);
  const appContext = { accountId, companyId };
  return checked(PreparedDesktopSession, { sessionId, accessToken, refreshToken, accessTokenExpiresAt, appContext });
}

export async function discardSession({ operations }: Session, given: PreparedDesktopSession): Promise<void> {
  const { refreshToken, appContext } = checked(PreparedDesktopSession, given);
  await succeeds(() => operations.logoutSession(refreshToken, appContext.companyId));
}

export async function acceptSession(session: Session, given: PreparedDesktopSession): Promise<AuthSnapshot> {
  const prepared = checked(PreparedDesktopSession, given);
  const { appContext } = prepared;
  try {
    return await session.transition(async () => {
      const tokens = await livingTokens(session, prepared);
      const { context } = session.state;
      if (context && !isSameContext(context, appContext)) await session.operations.closeBrowserRuntimes();
      await activateAgent(session, appContext);
      await commit(session, tokens, appContext);

      session.agentOutOfSync = false;
      session.operations.confirmAgentContextReady();
      await session.tellPages("auth:changed", session.snapshot);
      await session.tellPages("appContext:switch", appContext);
      return session.snapshot;
    });
  } finally {
    if (session.agentOutOfSync) await letAgentFollow(() => session.resyncAgent());
  }
}

/** A prepared session may have waited for the user's word until its access token ran out. */
async function livingTokens(session: Session, prepared: PreparedDesktopSession): Promise<PersistedSession> {
  const { accessToken, accessTokenExpiresAt, refreshToken, appContext } = prepared;
  const now = session.operations.now();
  if (accessTokenExpiresAt > now) return { accessToken, accessTokenExpiresAt, refreshToken, updatedAt: now };
  return session.tokensFrom(await session.operations.refreshSession(refreshToken, appContext.companyId));
}

async function activateAgent(session: Session, context: AppContext): Promise<void> {
  // From here until the commit, wherever the agent ends up, it is not known to be where the session is.
  session.agentOutOfSync = true;
  // Runs may have outlived an expired session. Nobody could be asked about them, or reach them to stop them.
  const result = await session.switchAgent(session.state.expired ? { ...context, force: true } : context);
  if (!activates(result, context)) throw new Error("error" in result ? result.error.message : AGENT_MISMATCH_MESSAGE);
}

async function commit(session: Session, tokens: PersistedSession, context: AppContext): Promise<void> {
  const { operations, state: previous } = session;
  try {
    await session.writeInTurn(async () => {
      await operations.writePersistedSession(tokens);
      await operations.writePersistedContext(context);
      session.state = { login: { tokens }, context, expired: false };
    });
    await session.pushToken();
  } catch (error) {
    const outcome = await rollBack(session, previous, "tokens-and-context");
    operations.logEvent("auth.session_commit.rollback", { ...outcome, hadCommittedContext: previous.context !== null });
    throw error;
  }
}
