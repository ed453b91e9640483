/*
 * Keeps reports and stages in arrays for a test to inspect, unchecked and with repeats included.
 */
import type { FailureReport, FailureReporter } from "./FailureReporter.ts";

export function createRecordingReporter() {
  const reports: (FailureReport & { error: unknown })[] = [];
  const stages: FailureReport[] = [];
  const reporter: FailureReporter = {
    // `push` returns the new length, so ids run from event-1.
    report: (error, report) => `event-${reports.push({ ...report, error })}`,
    stage: (report) => void stages.push(report),
  };
  return { ...reporter, reports, stages };
}
