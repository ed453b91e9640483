import { AsyncLocalStorage } from "node:async_hooks";
import type { AppContext, SessionRouteKind } from "@korvane/protocol";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import { causesOf } from "#shared/logging/summarizeError.ts";
import { LoginAttempt, type LoginStep } from "./LoginAttempt.ts";

const OUTCOMES = {
  login: "authenticated",
  prepare: "prepared",
  accept: "authenticated",
  discard: "discarded",
  recovery: "completed",
  unload: "completed",
};
export type LoginMode = keyof typeof OUTCOMES;

/** An operation under way on behalf of an attempt. */
export interface LoginRun {
  attempt: LoginAttempt;
  mode: LoginMode;
}

export interface StepDescription<Result> {
  stage: string;
  /** The name of the record that the step's answer is checked against. */
  schema?: string;
  onStart?(run: LoginRun): void;
  onResult?(result: Result, attempt: LoginAttempt, step: LoginStep): void;
}

/** Lets whatever is called on behalf of a sign-in, however deep, find its attempt. Overlapping ones stay apart. */
export class LoginDiagnostics {
  private readonly flow = new AsyncLocalStorage<{ run: LoginRun; step?: LoginStep }>();
  // Timers and sockets that an operation opens inherit its flow for good.
  private readonly running = new WeakSet<LoginRun>();

  constructor(
    private readonly reporter: FailureReporter,
    private readonly now: () => number,
  ) {}

  get currentRun(): LoginRun | undefined {
    const run = this.flow.getStore()?.run;
    return run && this.running.has(run) ? run : undefined;
  }

  createLoginAttempt(sourceContext: AppContext | null): LoginAttempt {
    return new LoginAttempt(sourceContext, this.reporter, this.now);
  }

  /** A failure is reported once, at the step where it began; those that the operation got over are warnings. */
  async run<Result>(run: LoginRun, operation: () => Promise<Result>): Promise<Result> {
    const { attempt, mode } = run;
    attempt.failures = [];
    this.running.add(run);
    try {
      const result = await this.flow.run({ run }, operation);
      for (const { error, step } of attempt.failures)
        attempt.fail(error, mode === "unload" ? "error" : "warning", step);
      attempt.finish(OUTCOMES[mode]);
      return result;
    } catch (error) {
      const chain = [error, ...causesOf(error)];
      // An agent that refuses raises nothing, so its failure is the first one that was noted with its answer.
      const origin =
        attempt.failures.find((failure) => chain.includes(failure.error)) ??
        attempt.failures.find(({ step }) => step.evidence.agentCode || step.evidence.responsePhase === "schema");
      attempt.fail(error, "error", origin?.step);
      throw error;
    } finally {
      this.running.delete(run);
    }
  }

  /** Outside an attempt this is just the call. */
  async step<Result>(description: StepDescription<Result>, call: () => Promise<Result>): Promise<Result> {
    const run = this.currentRun;
    if (!run) return call();
    const { stage, schema } = description;
    const step = run.attempt.record(stage, schema ? { schema } : {});
    description.onStart?.(run);
    try {
      const result = await this.flow.run({ run, step }, call);
      description.onResult?.(result, run.attempt, step);
      return result;
    } catch (error) {
      run.attempt.failures.push({ error, step });
      throw error;
    }
  }

  /** Notes in the current step how far its request got, which tells a lost network from an answer that isn't JSON. */
  createInstrumentedFetch(fetch: typeof globalThis.fetch): typeof globalThis.fetch {
    return async (input, init) => {
      const evidence = (this.currentRun && this.flow.getStore()?.step?.evidence) ?? {};
      const request = input instanceof Request ? input : { url: String(input), method: "GET" };
      evidence.requestPath = new URL(request.url).pathname;
      evidence.method = init?.method ?? request.method;
      evidence.responsePhase = "request";
      const response = await fetch(input, init);
      evidence.httpStatus = response.status;
      if (response.ok) evidence.responsePhase = "json";
      return response;
    };
  }

  reportInvalidAuthCallback(context: AppContext | null, callbackReason: string, routeKind: SessionRouteKind): void {
    const attempt = this.createLoginAttempt(context);
    attempt.record("callback_validation", { callbackReason, routeKind });
    attempt.fail(new Error("Desktop authentication callback is missing its session id"), "warning");
  }
}
