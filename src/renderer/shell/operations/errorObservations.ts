import type { FailureReport } from "#shared/failures/FailureReporter.ts";

/** What the layers that an error passed through have learnt about it. */
export interface ErrorObservation {
  details: Partial<FailureReport>;
  /** The value of the observation counter when it was reported; null while it isn't. */
  captureSequence: number | null;
}

const MAX_CHAIN_LENGTH = 8;

const observations = new WeakMap<object, ErrorObservation>();
let sequence = 0;

/** Orders the starts of operations and the reports of errors. */
export function nextSequence(): number {
  return ++sequence;
}

export function observationOf(error: unknown): ErrorObservation | undefined {
  return isObject(error) ? observations.get(error) : undefined;
}

export function setObservation(error: unknown, observation: ErrorObservation): void {
  if (isObject(error)) observations.set(error, observation);
}

/** Adds to what is known about the error, for whoever reports it in the end. */
export function annotateError(error: unknown, report: Partial<FailureReport>): void {
  const { details = {}, captureSequence = null } = observationOf(error) ?? {};
  const context = { ...details.context, ...report.context };
  setObservation(error, { details: { ...details, ...report, context }, captureSequence });
}

/** The error and what caused it, outermost first. */
export function errorChain(error: unknown): Record<string, unknown>[] {
  const chain: Record<string, unknown>[] = [];
  let link = error;
  while (isObject(link) && !chain.includes(link) && chain.length < MAX_CHAIN_LENGTH) {
    chain.push(link);
    link = link.refreshError ?? link.cause;
  }
  return chain;
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}
