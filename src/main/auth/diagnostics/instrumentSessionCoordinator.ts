/*
 * Wraps the session operations, and the coordinator built on them, so that a sign-in leaves a
 * trace of its steps. The operations open a diagnostics step around the plain call, and the
 * coordinator's main methods open the run through which those steps find their attempt; outside a
 * run the steps just call through. Agent answers are judged here too, because a refusal comes back
 * as a value and not as an error. Results still reach the coordinator as the plain operations gave
 * them.
 */
import { type AppContext, CheckError, check, SwitchContextResult, UnloadContextResult } from "@korvane/protocol";
import { activates } from "#shared/agent/activates.ts";
import { AGENT_MISMATCH_MESSAGE } from "#shared/agent/agentErrors.ts";
import type { SessionEventChannel, SessionOperations } from "../session/SessionOperations.ts";
import { createSessionCoordinator, type SessionCoordinator } from "../session/sessionCoordinator.ts";
import type { PreparedDesktopSession } from "../session/signIn.ts";
import type { LoginAttempt, LoginStep } from "./LoginAttempt.ts";
import type { LoginDiagnostics, LoginMode, LoginRun } from "./LoginDiagnostics.ts";

const PREPARED_SESSION = "auth.prepared_session";
const BROADCAST_STAGES: Partial<Record<SessionEventChannel, string>> = {
  "auth:changed": "broadcast_auth",
  "appContext:switch": "broadcast_context",
};

/** A session coordinator that does just the same, and records each step of a sign-in. */
export function instrumentSessionCoordinator(
  operations: SessionOperations,
  diagnostics: LoginDiagnostics,
): SessionCoordinator {
  // Later spreads replace operations of the same name; whatever the three groups don't define
  // stays the plain operation.
  const coordinator = createSessionCoordinator({
    ...operations,
    ...identitySteps(operations, diagnostics),
    ...agentSteps(operations, diagnostics),
    ...commitSteps(operations, diagnostics),
  });
  // Ties a prepared session to the attempt that prepared it, so that both halves share one id and
  // timeline. The key is the object itself, so a copy of it would not find its attempt, and a
  // session dropped without being accepted or discarded keeps nothing alive.
  const attemptsOfPrepared = new WeakMap<PreparedDesktopSession, LoginAttempt>();
  const newAttempt = () => diagnostics.createLoginAttempt(coordinator.getAppContext());
  // The default attempt is created before the operation starts, so its source context is the one
  // in force before any switch.
  const run = <Result>(mode: LoginMode, operation: () => Promise<Result>, attempt = newAttempt()) =>
    diagnostics.run({ attempt, mode }, operation);

  // The link is removed on first use: accepting or discarding the same session again gets a fresh
  // attempt. Recording the stage makes it the current step, which a failure falls back on when no
  // step of its own was noted.
  function resumeAttempt(prepared: PreparedDesktopSession, stage: string): LoginAttempt {
    const attempt = attemptsOfPrepared.get(prepared) ?? newAttempt();
    attemptsOfPrepared.delete(prepared);
    attempt.record(stage, { schema: PREPARED_SESSION });
    return attempt;
  }

  return {
    ...coordinator,
    acceptDesktopSession: (sessionId) => run("login", () => coordinator.acceptDesktopSession(sessionId)),
    async prepareDesktopSession(sessionId) {
      const attempt = newAttempt();
      const prepared = await run("prepare", () => coordinator.prepareDesktopSession(sessionId), attempt);
      // Reached only when preparing succeeded; a failed attempt has already been reported by its
      // run and isn't resumed.
      attemptsOfPrepared.set(prepared, attempt);
      return prepared;
    },
    acceptPreparedDesktopSession(prepared) {
      const attempt = resumeAttempt(prepared, "accept_session");
      attempt.addContext({ targetContext: prepared.appContext });
      return run("accept", () => coordinator.acceptPreparedDesktopSession(prepared), attempt);
    },
    discardPreparedDesktopSession(prepared) {
      const attempt = resumeAttempt(prepared, "discard_session");
      return run("discard", () => coordinator.discardPreparedDesktopSession(prepared), attempt);
    },
    resyncCommittedContext: () => run("recovery", coordinator.resyncCommittedContext),
    unloadContext: (input) => run("unload", () => coordinator.unloadContext(input)),
  };
}

function identitySteps(plain: SessionOperations, diagnostics: LoginDiagnostics): Partial<SessionOperations> {
  return {
    exchangeSession: (sessionId) =>
      diagnostics.step(
        {
          stage: "exchange",
          schema: "auth.exchange.response",
          // The stage recorded here covers the time until the next step. An error raised in
          // between belongs to no step, so it is reported under "prepare_session" if the answer
          // named a company, or under "exchange_context" if it didn't.
          onResult({ companyId }, attempt) {
            attempt.addContext({ targetCompanyId: companyId });
            attempt.record(companyId ? "prepare_session" : "exchange_context");
          },
        },
        () => plain.exchangeSession(sessionId),
      ),
    fetchMe: (accessToken, companyId) =>
      diagnostics.step(
        {
          stage: "fetch_me",
          schema: "auth.me.response",
          onResult({ accountId }, attempt) {
            // The account is known only from this answer, so the full target context can't be set
            // at the exchange, which gives just the company.
            attempt.addContext({ targetContext: { accountId, companyId } });
            attempt.record("prepare_session", { schema: PREPARED_SESSION });
          },
        },
        () => plain.fetchMe(accessToken, companyId),
      ),
    refreshSession: (...given) =>
      diagnostics.step({ stage: "refresh_prepared_session", schema: "auth.refresh.response" }, () =>
        plain.refreshSession(...given),
      ),
    logoutSession: (...given) => diagnostics.step({ stage: "discard_logout" }, () => plain.logoutSession(...given)),
  };
}

function agentSteps(plain: SessionOperations, diagnostics: LoginDiagnostics): Partial<SessionOperations> {
  // Asked at each call, because the same operations serve both sign-in and recovery, and the stage
  // name has to tell them apart.
  const isRecovery = () => diagnostics.currentRun?.mode === "recovery";
  return {
    switchAgentContext: (input) =>
      diagnostics.step(
        {
          stage: isRecovery() ? "recovery_activation" : "agent_activation",
          schema: "auth.agent_activation.response",
          onResult: (answer, attempt, step) => judgeActivation(answer, input, attempt, step),
        },
        () => plain.switchAgentContext(input),
      ),
    unloadAgentContext: (input) =>
      diagnostics.step({ stage: "account_unload", schema: "auth.agent_unload.response", onResult: judgeUnload }, () =>
        plain.unloadAgentContext(input),
      ),
    pushUtilityToken: (update) =>
      diagnostics.step(
        {
          stage: isRecovery() ? "recovery_token_sync" : "token_sync",
          onStart: noteCommit,
          // Success moves the attempt on, so an error raised after the push isn't blamed on the
          // token.
          onResult: (_, attempt) => attempt.record("confirm_ready"),
        },
        () => plain.pushUtilityToken(update),
      ),
    // The call is synchronous, so no step wraps it; the stage is recorded first, to be on the
    // timeline before the plain call runs.
    confirmAgentContextReady() {
      diagnostics.currentRun?.attempt.record("confirm_ready");
      plain.confirmAgentContextReady();
    },
  };
}

function commitSteps(plain: SessionOperations, diagnostics: LoginDiagnostics): Partial<SessionOperations> {
  const step = (stage: string, call: () => Promise<void>) => diagnostics.step({ stage }, call);
  return {
    writePersistedSession: (session) => step("commit_session", () => plain.writePersistedSession(session)),
    writePersistedContext: (context) => step("commit_context", () => plain.writePersistedContext(context)),
    clearPersistedSession: () => step("rollback_session", () => plain.clearPersistedSession()),
    clearPersistedContext: () => step("rollback_context", () => plain.clearPersistedContext()),
    // The channel is the first argument. One without an entry in the table above is recorded as
    // "broadcast_expired".
    broadcastRenderer: (...event) =>
      step(BROADCAST_STAGES[event[0]] ?? "broadcast_expired", () => plain.broadcastRenderer(...event)),
    logEvent(name, fields) {
      if (name === "auth.session_commit.rollback") {
        // Separates the flag from the rest: { invalidated: false, hadCommittedContext: true }
        // becomes a rollback of { invalidated: false } with the flag beside it in the attempt's
        // context.
        const { hadCommittedContext, ...rollback } = fields ?? {};
        diagnostics.currentRun?.attempt.addContext({ rollback, hadCommittedContext });
      }
      plain.logEvent(name, fields);
    },
  };
}

/** The token goes to the agent only once both stores and memory have the new session. */
function noteCommit({ attempt, mode }: LoginRun): void {
  // Failures that the sign-in got over count as well: after one of them the flag is left unset,
  // even if the token push is reached.
  const isSignIn = mode === "login" || mode === "accept";
  if (isSignIn && attempt.failures.length === 0) attempt.addContext({ sessionCommitted: true });
}

/**
 * An answer fails if it doesn't fit the schema, if it carries an error, or if it doesn't activate
 * the wanted context. Each case is noted on the attempt and not thrown, so the coordinator reacts
 * to the answer as usual. The evidence has to be on the step, since the run finds such a failure
 * by its agentCode or its "schema" phase.
 */
function judgeActivation(answer: unknown, wanted: AppContext, attempt: LoginAttempt, step: LoginStep): void {
  const fail = (error: Error, evidence: LoginStep["evidence"]) => {
    Object.assign(step.evidence, evidence);
    attempt.failures.push({ error, step });
  };
  const checkedAnswer = check(SwitchContextResult, answer);
  if (!checkedAnswer.ok) {
    fail(new CheckError(checkedAnswer.issues), { responsePhase: "schema" });
    return;
  }

  const result = checkedAnswer.value;
  step.evidence.agentOperationId = result.operationId;
  // Runs before this answer's own failure is noted, so the activation that fails first still
  // leaves its operation id in the context. Later activations don't overwrite it.
  if (attempt.failures.length === 0) attempt.addContext({ agentOperationId: result.operationId });
  if ("error" in result) {
    const { message, code, stage } = result.error;
    fail(new Error(message), { agentOutcome: result.status, agentCode: code, agentStage: stage });
  } else if (!activates(result, wanted)) {
    fail(new Error(AGENT_MISMATCH_MESSAGE), { agentCode: "AUTH_AGENT_CONTEXT_MISMATCH" });
  }
}

/**
 * Notes only an answer with status "failed". If the unload completes all the same, its run reports
 * this as an error, where other modes would give a warning.
 */
function judgeUnload(answer: unknown, attempt: LoginAttempt, step: LoginStep): void {
  const result = check(UnloadContextResult, answer);
  if (!result.ok || result.value.status !== "failed") return;
  const { operationId, error } = result.value;
  Object.assign(step.evidence, { agentOperationId: operationId, agentCode: error.code, agentStage: error.stage });
  attempt.failures.push({ error: new Error(error.message), step });
}
