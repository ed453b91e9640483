/*
 * Moves the signed-in account to another company and reports each stage to the diagnostics
 * attempt. Requests that need no change are answered at once; the others run as a `CompanySwitch`
 * inside a session transition. Failures of browsers or agent come back as a result, since nothing
 * has been stored by then. A failure while committing rolls back and rejects instead.
 */
import {
  type AppContext,
  CheckError,
  type ContextErrorCode,
  checked,
  type SwitchContextInput,
  type SwitchContextResult,
} from "@korvane/protocol";
import { activates } from "#shared/agent/activates.ts";
import { AGENT_MISMATCH_MESSAGE } from "#shared/agent/agentErrors.ts";
import { SwitchCompanyRequest } from "#shared/auth/sessionRecords.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import { rollBack } from "./rollBack.ts";
import type { Session } from "./Session.ts";
import type { SessionOperations } from "./SessionOperations.ts";

type Attempt = ReturnType<SessionOperations["companySwitchDiagnostics"]["begin"]>;

/** Never changes the tokens: they hold for every company of the account. */
export async function switchCompany(session: Session, request: SwitchCompanyRequest): Promise<SwitchContextResult> {
  const { companyId, force } = checked(SwitchCompanyRequest, request);
  const { context } = session.state;
  // Begun before the early returns, so that refused and needless requests are recorded too.
  const attempt = session.operations.companySwitchDiagnostics.begin(context, companyId);
  if (!context) {
    attempt.fail(new Error("No active context for company switch"), "NO_ACTIVE_CONTEXT");
    return failure(
      "main-no-active-context",
      "Cannot switch company without an active app context",
      "NO_ACTIVE_CONTEXT",
    );
  }
  // `force` makes no difference here: a forced switch to the current company is a noop as well.
  if (context.companyId === companyId) {
    attempt.finish("noop");
    return { status: "noop", operationId: "main-noop", context };
  }

  // `force` is left out unless it was given, while an explicit false is passed on.
  const input = { ...context, companyId, reason: "tenant_switch", ...(force !== undefined && { force }) };
  return session.transition(() => new CompanySwitch(session, attempt, input).run());
}

/** Browsers, agent, store, token, pages: in this order, each only after the one before has succeeded. */
class CompanySwitch {
  private readonly operations: SessionOperations;
  private readonly target: AppContext;

  constructor(
    private readonly session: Session,
    private readonly attempt: Attempt,
    private readonly input: SwitchContextInput,
  ) {
    this.operations = session.operations;
    // Only the two ids, without reason and force: this is what gets stored, sent to the pages and
    // compared with the agent's answer.
    this.target = { accountId: input.accountId, companyId: input.companyId };
  }

  async run(): Promise<SwitchContextResult> {
    this.operations.logEvent("auth.switch_company.started", this.input);
    this.attempt.record("browser_close");
    try {
      await this.operations.closeBrowserRuntimes();
    } catch (error) {
      // Agent and stores haven't been touched yet, so there is nothing to roll back.
      this.attempt.fail(error, "BROWSER_CLOSE_FAILED");
      return this.finish(failure("main-browser-close-error", errorMessage(error)), { failureStage: "browser_close" });
    }

    const result = await this.switchAgent();
    if (result.status !== "switched") return this.finish(this.stay(result));
    // Rejects on failure, so the "finished" event isn't logged then; the rollback event takes its
    // place.
    await this.commit(result.operationId);
    await this.announce();
    return this.finish(result);
  }

  /**
   * Doesn't reject when the agent does: a lost, malformed or mismatched answer becomes a failed
   * result.
   */
  private async switchAgent(): Promise<SwitchContextResult> {
    this.attempt.record("agent_switch");
    try {
      const result = await this.session.agent.switchTo(this.input);
      // "noop" for the target means that the agent was there already; everybody else still has to follow.
      if (activates(result, this.target)) {
        return { status: "switched", operationId: result.operationId, context: this.target };
      }
      // The agent claims success for some other context. The catch below turns this into a failed
      // result.
      if (result.status === "switched") throw new Error(AGENT_MISMATCH_MESSAGE);
      return result;
    } catch (error) {
      // The answer didn't fit its schema, so the issues are recorded along with the error.
      if (error instanceof CheckError) {
        this.attempt.fail(error, error.code, { schema: "SwitchContextResult", issues: error.issues });
      } else {
        this.attempt.fail(error, "AGENT_SWITCH_FAILED");
      }
      return failure("main-switch-error", errorMessage(error));
    }
  }

  private stay(result: SwitchContextResult): SwitchContextResult {
    // A "noop" for a context other than the target carries no error; the attempt is then finished,
    // not failed.
    if (!("error" in result)) {
      this.attempt.finish(result.status);
      return result;
    }
    this.attempt.fail(new Error(result.error.message), result.error.code, {
      agentOperationId: result.operationId,
      resultStatus: result.status,
      agentFailureStage: result.error.stage,
    });
    return result;
  }

  private async commit(agentOperationId: string): Promise<void> {
    const { session, attempt, target } = this;
    const previous = session.state;
    // Tells the catch how far the commit got: a refused token arrives as "token_sync" and is
    // recorded as CONTEXT_TOKEN_SYNC_FAILED, a failed write as CONTEXT_COMMIT_FAILED.
    let stage: "commit" | "token_sync" = "commit";
    try {
      attempt.record(stage, { agentOperationId, targetContext: target });
      await this.operations.writePersistedContext(target);
      // Memory follows the store, so a failed write leaves the old context in force. The login is
      // carried over, as the tokens stay the same.
      session.state = { ...previous, context: target };
      stage = "token_sync";
      attempt.record(stage);
      await session.agent.bindToken();
    } catch (error) {
      attempt.record("rollback");
      const outcome = await rollBack(session, previous, "context");
      const code = stage === "commit" ? "CONTEXT_COMMIT_FAILED" : "CONTEXT_TOKEN_SYNC_FAILED";
      attempt.fail(error, code, { failedStage: stage, ...outcome });
      this.operations.logEvent("auth.switch_company.rollback", { requestedCompanyId: target.companyId, ...outcome });
      // Callers have to handle a rejection here as well as a failed result.
      throw error;
    }
  }

  private async announce(): Promise<void> {
    this.attempt.record("ready_match");
    this.operations.confirmAgentContextReady();
    // The switch is already committed, so a failed broadcast is only recorded and the result stays
    // "switched".
    await this.operations
      .broadcastRenderer("appContext:switch", this.target)
      .catch((error) => this.attempt.fail(error, "CONTEXT_BROADCAST_FAILED"));
    this.attempt.awaitRenderer();
  }

  private finish(result: SwitchContextResult, more?: { failureStage: string }): SwitchContextResult {
    const fields = { requestedCompanyId: this.target.companyId, resultStatus: result.status, ...more };
    this.operations.logEvent("auth.switch_company.finished", fields);
    return result;
  }
}

/**
 * For failures found on this side, not reported by the agent, which is why the stage is "desktop".
 * Browser and agent errors use the default code.
 */
function failure(
  operationId: string,
  message: string,
  code: ContextErrorCode = "CONTEXT_LOAD_FAILED",
): SwitchContextResult {
  return { status: "failed", operationId, error: { code, stage: "desktop", message } };
}
