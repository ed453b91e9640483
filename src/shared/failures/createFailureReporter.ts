import type { z } from "@korvane/protocol";
import { checked } from "@korvane/protocol";
import { FailureReport, type FailureReporter } from "./FailureReporter.ts";

/** A report with its defaults filled in. */
export type CheckedFailureReport = z.output<typeof FailureReport>;

export interface FailureSinks {
  /** Returns the event's id, or null while reporting is off. */
  capture(error: Error, report: CheckedFailureReport): string | null;
  breadcrumb(report: FailureReport): void;
}

const MAX_REMEMBERED_OCCURRENCES = 256;

/** Checks each report and sends an occurrence, or else an error object, only once. */
export function createFailureReporter(sinks: FailureSinks): FailureReporter {
  const eventByOccurrence = new Map<string, string>();
  const eventByError = new WeakMap<Error, string>();

  function send(thrown: unknown, report: CheckedFailureReport): string | null {
    const { component, operation, stage, code, occurrenceId } = report;
    const key = occurrenceId ? [component, operation, stage, code, occurrenceId].join(":") : null;
    const error =
      thrown instanceof Error ? thrown : new Error(typeof thrown === "string" ? thrown : code, { cause: thrown });
    const known = key ? eventByOccurrence.get(key) : eventByError.get(error);
    if (known) return known;

    const eventId = sinks.capture(error, report);
    if (!eventId) return null;
    eventByError.set(error, eventId);
    if (key) eventByOccurrence.set(key, eventId);
    const [oldest] = eventByOccurrence.keys();
    if (oldest && eventByOccurrence.size > MAX_REMEMBERED_OCCURRENCES) eventByOccurrence.delete(oldest);
    return eventId;
  }

  // Both are called from failure paths, which have nobody left to tell about a second failure.
  return {
    report(thrown, report) {
      try {
        return send(thrown, checked(FailureReport, report));
      } catch {
        return null;
      }
    },
    stage(report) {
      try {
        sinks.breadcrumb(report);
      } catch {}
    },
  };
}

/** The tags by which the reports of every process are searched. */
export function failureTags({ component, operation, stage, code, kind }: CheckedFailureReport) {
  return { component, operation, stage, error_code: code, error_kind: kind };
}

/** Groups reports by where they happened instead of by their stack. */
export function failureFingerprint({ component, operation, stage, code }: CheckedFailureReport): string[] {
  return [component, operation, stage, code];
}
