import { createFailureReporter, failureFingerprint, failureTags } from "#shared/failures/createFailureReporter.ts";
import type { DebugImage } from "#shared/failures/DebugImage.ts";
import type { ErrorReportClient } from "#shared/failures/ErrorReportClient.ts";

let hub: ErrorReportClient | null = null;

export function setErrorReportingHub(client: ErrorReportClient | null): void {
  hub = client;
}

/** The page's error-report client; null while reporting is off. */
export function errorReportingHub(): ErrorReportClient | null {
  return hub;
}

/** Every feature of the page reports its failures here. */
export const pageReporter = createFailureReporter({
  capture(error, report) {
    const { context = {}, level } = report;
    const { sourceContext } = context;
    const account = typeof sourceContext === "object" && sourceContext;
    const details = { level, sourceContext, tags: failureTags(report), fingerprint: failureFingerprint(report) };
    return hub?.capture(error, { ...details, contexts: { failure: context, ...(account && { account }) } }) ?? null;
  },
  breadcrumb: ({ component, operation, stage, context, occurrenceId }) =>
    hub?.addBreadcrumb({ category: `${component}.${operation}`, message: stage, data: { ...context, occurrenceId } }),
});

/** For an error that the main process will report: only the page knows the source maps of its scripts. */
export function collectDebugImages(error: unknown): DebugImage[] {
  try {
    return hub?.debugImagesOf(error) ?? [];
  } catch {
    // The report is still worth sending with its stack as it is.
    return [];
  }
}
