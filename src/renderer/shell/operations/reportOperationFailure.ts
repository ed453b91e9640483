/*
 * Turns a caught error into at most one failure report. The caller makes a base report when its
 * operation starts; on failure this is merged with what lower layers noted on the error chain and
 * with the classification of the error. An expected error is only staged, any other is sent, and a
 * sent one is noted on the error with a new sequence number, by which later layers know to pass
 * over it. The deduplicating reporter puts a gate for each key in front of the same path.
 */
import type { FailureReport } from "#shared/failures/FailureReporter.ts";
import { pageReporter } from "../../telemetry/pageReporter.ts";
import { getAppState } from "../state/useAppStateStore.ts";
import { classifyOperationError, UNCLASSIFIED_CODE } from "./classifyOperationError.ts";
import { acquireContextLease } from "./contextLease.ts";
import { errorChain, nextSequence, observationOf, setObservation } from "./errorObservations.ts";

export type SourceContext = Record<string, unknown>;

const MAX_FAILING_KEYS = 128;

/** Made when the operation starts: by its end somebody else may be signed in. */
export function createOperationReport(
  component: string,
  operation: string,
  sourceContext: SourceContext = getObservationSourceContext(),
): FailureReport {
  const occurrenceId = crypto.randomUUID();
  return { component, operation, stage: "request", code: UNCLASSIFIED_CODE, occurrenceId, context: { sourceContext } };
}

export function getObservationSourceContext(): SourceContext {
  const { accountId, companyId } = getAppState().session;
  return {
    accountId,
    companyId,
    contextLifecycleGeneration: acquireContextLease()?.contextLifecycleGeneration ?? null,
  };
}

/** Passes over an error that some layer has already reported, unless that was before `sinceSequence`. */
export function reportOperationFailure(error: unknown, base: FailureReport, sinceSequence = 0): void {
  const observations = errorChain(error).flatMap((link) => observationOf(link) ?? []);
  if (observations.some(({ captureSequence }) => captureSequence !== null && captureSequence >= sinceSequence)) return;

  // An observation whose context names a schema is preferred, wherever it stands in the chain;
  // without one, the first in chain order gives the details.
  const details = (observations.find((known) => known.details.context?.schema) ?? observations[0])?.details;
  const { expected, code, context } = classifyOperationError(error);
  // The base keeps its component, operation and occurrence id whatever the details say, and its
  // context keys win over both others. The code comes from the details, then the base, then the
  // classification, and an empty or unclassified one is passed over.
  const report = {
    ...base,
    ...details,
    component: base.component,
    operation: base.operation,
    occurrenceId: base.occurrenceId,
    code: [details?.code, base.code].find((given) => given && given !== UNCLASSIFIED_CODE) ?? code,
    context: { ...context, ...details?.context, ...base.context },
  };
  if (expected) pageReporter.stage({ ...report, stage: "expected_failure" });
  else if (pageReporter.report(error, report))
    setObservation(error, { details: report, captureSequence: nextSequence() });
}

/** For a state that is told again and again: each key is reported once, until it is seen in good order. */
export function createDedupedFailureReporter() {
  const failingKeys = new Set<string>();
  return (key: string, failing: boolean, error: unknown, base: FailureReport): void => {
    if (!failing) return void failingKeys.delete(key);
    if (failingKeys.has(key)) return;
    failingKeys.add(key);
    // A Set iterates in insertion order, so the first key is the oldest. The 129th failing key
    // pushes it out, and that key would then be reported again.
    const [oldest] = failingKeys;
    if (oldest !== undefined && failingKeys.size > MAX_FAILING_KEYS) failingKeys.delete(oldest);
    reportOperationFailure(error, base);
  };
}
