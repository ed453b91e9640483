import type { FailureReport } from "#shared/failures/FailureReporter.ts";
import { pageReporter } from "../../telemetry/pageReporter.ts";
import { annotateError, nextSequence, observationOf, setObservation } from "./errorObservations.ts";
import { createOperationReport, reportOperationFailure, type SourceContext } from "./reportOperationFailure.ts";

export interface ObservationOptions {
  /** Leaves the report to the query cache, which makes it once, after the last retry. */
  defer?: boolean;
  sourceContext?: SourceContext;
}

export const DEFERRED_OBSERVATION: ObservationOptions = { defer: true };

/** Settles as the work does, leaving breadcrumbs on the way and one report of an unexpected failure. */
export async function observeOperation<Result>(
  component: string,
  operation: string,
  work: () => Promise<Result>,
  { defer, sourceContext }: ObservationOptions = {},
): Promise<Result> {
  const startSequence = nextSequence();
  const base = createOperationReport(component, operation, sourceContext);
  pageReporter.stage(base);
  try {
    const result = await work();
    pageReporter.stage({ ...base, stage: "success" });
    return result;
  } catch (error) {
    if (defer) noteFailedAttempt(error, base, startSequence);
    else reportOperationFailure(error, base, startSequence);
    throw error;
  }
}

type Service = Record<string, (...args: never[]) => Promise<unknown>>;

/** Every function is observed under its key. */
export function createObservedService<Functions extends Service>(feature: string, functions: Functions) {
  function withObservation(options: ObservationOptions): Functions {
    const observed = Object.entries(functions).map(([operation, call]) => [
      operation,
      (...args: never[]) => observeOperation(feature, operation, () => call(...args), options),
    ]);
    return Object.fromEntries(observed);
  }
  return { ...withObservation({}), withObservation };
}

function noteFailedAttempt(error: unknown, base: FailureReport, startSequence: number): void {
  const { details = {}, captureSequence = null } = observationOf(error) ?? {};
  // An error object that is thrown again by a later operation is a new failure.
  if (captureSequence !== null && captureSequence < startSequence) {
    setObservation(error, { details, captureSequence: null });
  }
  const { component, operation, occurrenceId, context } = base;
  annotateError(error, { ...base, ...details, component, operation, occurrenceId, context });
  pageReporter.stage({ ...base, stage: "attempt_failed" });
}
