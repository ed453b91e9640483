import { isSameContext } from "@korvane/protocol";
import { activates } from "#shared/agent/activates.ts";
import { AgentNotRunningError, AgentSilentError } from "#shared/agent/agentErrors.ts";
import { type Session, type SessionState, succeeds } from "./Session.ts";

export interface RollbackOutcome {
  persistenceRestored: boolean;
  runtimeRestored: boolean;
  /** One side could not be put back, so everybody was signed out instead. */
  invalidated: boolean;
}

/** Undoes a commit that failed half-way. The pages have not been told of it, and hear only if this fails too. */
export async function rollBack(
  session: Session,
  previous: SessionState,
  touched: "context" | "tokens-and-context",
): Promise<RollbackOutcome> {
  session.state = previous;
  const stores = await Promise.all([
    succeeds(() => touched === "context" || session.storeTokens()),
    succeeds(() => session.storeContext()),
  ]);
  const persistenceRestored = stores.every(Boolean);
  const runtimeRestored = persistenceRestored && (await restoreAgent(session).catch(willFollowLater));
  if (!runtimeRestored) await invalidate(session);
  return { persistenceRestored, runtimeRestored, invalidated: !runtimeRestored };
}

async function restoreAgent(session: Session): Promise<boolean> {
  const unloading = await session.agent.unload({ reason: "auth.session-commit-rollback" });
  if (unloading.status === "failed") return false;
  const { context } = session.state;
  if (context) {
    const result = await session.agent.switchTo(context);
    const fellBackToIt = result.status === "rolled_back" && isSameContext(result.restoredContext, context);
    if (!activates(result, context) && !fellBackToIt) return false;
  }
  await session.agent.bindToken();
  return true;
}

/** An agent that is gone or frozen has refused nothing. It is brought back when it returns. */
function willFollowLater(error: unknown): boolean {
  return error instanceof AgentNotRunningError || error instanceof AgentSilentError;
}

async function invalidate(session: Session): Promise<void> {
  const expired = session.snapshot.status !== "anonymous" || session.state.context !== null;
  await Promise.allSettled([
    session.clear({ expired }),
    session.agent.bindToken(),
    session.agent.unload({ reason: "auth.session-commit-invalidated" }),
  ]);
  if (expired) await session.tellPages("auth:expired", { reason: "revoked" });
}
