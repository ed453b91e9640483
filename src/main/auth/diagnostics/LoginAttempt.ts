/*
 * Holds the state of one sign-in and shapes it into what the failure reporter receives. Recording
 * a step makes it the current one, adds it to a bounded timeline and passes it on as a stage. A
 * failure is classified from its error together with the evidence its step has gathered, then
 * reported, or passed on as one more stage if the service merely refused.
 */
import { randomUUID } from "node:crypto";
import { type AppContext, CheckError } from "@korvane/protocol";
import type { FailureReport, FailureReporter } from "#shared/failures/FailureReporter.ts";
import { AuthApiError, terminalReasonOf } from "../identityClient.ts";

export interface LoginStep {
  stage: string;
  /** What is known of the step: request path, HTTP status, the agent's answer. Filled in while it runs. */
  evidence: Record<string, unknown>;
}

const TIMELINE_LENGTH = 32;

/** One sign-in as a timeline of steps, so that a failure can be reported where it began. */
export class LoginAttempt {
  /** Those of the operation under way. */
  failures: { error: unknown; step: LoginStep }[] = [];
  private step: LoginStep = { stage: "request", evidence: {} };
  private timeline: { stage: string; elapsedMs: number }[] = [];
  private readonly attemptId = randomUUID();
  private readonly startedAt: number;
  private readonly context: Record<string, unknown>;

  constructor(
    sourceContext: AppContext | null,
    private readonly reporter: FailureReporter,
    private readonly now: () => number,
  ) {
    this.startedAt = now();
    this.context = { sourceContext };
  }

  addContext(fields: Record<string, unknown>): void {
    Object.assign(this.context, fields);
  }

  /**
   * Returns the very object kept as the current step, so evidence that a caller fills in later is
   * there when the step fails.
   */
  record(stage: string, evidence: LoginStep["evidence"] = {}): LoginStep {
    this.step = { stage, evidence };
    // A new array each time, so a timeline already handed to the reporter doesn't change
    // afterwards. The 33rd entry pushes out the first.
    this.timeline = [...this.timeline, { stage, elapsedMs: this.elapsedMs() }].slice(-TIMELINE_LENGTH);
    this.reporter.stage(this.describe(this.step, "STAGE"));
    return this.step;
  }

  finish(outcome: string): void {
    this.record("completed", { outcome });
  }

  fail(error: unknown, level: FailureReport["level"] = "error", step = this.step): void {
    const { code, kind, evidence } = classify(error, step.evidence);
    const report = this.describe({ stage: step.stage, evidence: { ...step.evidence, ...evidence } }, code);
    if (isServiceRefusal(error))
      this.reporter.stage({ ...report, context: { ...report.context, outcome: "rejected" } });
    else this.reporter.report(error, { ...report, kind, level });
  }

  private describe({ stage, evidence }: LoginStep, code: string): FailureReport {
    const { attemptId, timeline } = this;
    // Later entries win: evidence replaces context of the same name, and neither can replace the
    // attempt's id, duration or timeline.
    const context = { ...this.context, ...evidence, attemptId, durationMs: this.elapsedMs(), timeline };
    return { component: "auth", operation: "login", stage, code, occurrenceId: attemptId, context };
  }

  private elapsedMs(): number {
    return Math.max(0, this.now() - this.startedAt);
  }
}

function classify(error: unknown, { responsePhase, agentCode }: LoginStep["evidence"]) {
  if (error instanceof CheckError) {
    const evidence = { responsePhase: "schema", issues: error.issues, issueCount: error.issues.length };
    return { code: error.code, kind: "contract_failure", evidence };
  }
  if (error instanceof SyntaxError && responsePhase === "json") {
    return { code: "AUTH_RESPONSE_JSON_INVALID", kind: "contract_failure" };
  }
  if (error instanceof AuthApiError) {
    return { code: error.code, kind: "http_failure", evidence: { httpStatus: error.status, businessCode: error.code } };
  }
  if (typeof agentCode === "string") return { code: agentCode, kind: "state_failure" };
  // A dropped connection leaves the phase at "request" and counts as a network failure; a step
  // that sent no request has no phase, so it counts as an operation failure.
  return { code: "AUTH_LOGIN_FAILED", kind: responsePhase ? "network_failure" : "operation_failure" };
}

/** An expired link or a suspended company is the service's answer, not a fault of anybody's code. */
function isServiceRefusal(error: unknown): boolean {
  if (!(error instanceof AuthApiError) || !terminalReasonOf(error)) return false;
  // A 403 with a terminal code is a refusal, while a 500 with the same code is still reported as a
  // failure.
  return error.status >= 400 && error.status < 500 && error.status !== 408 && error.status !== 429;
}
