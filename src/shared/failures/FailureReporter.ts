import { openRecord, z } from "@korvane/protocol";

export const FailureReport = openRecord({
  component: z.string(),
  operation: z.string(),
  stage: z.string(),
  code: z.string(),
  kind: z.string().default("operation_failure"),
  level: z.enum(["warning", "error", "fatal"]).default("error"),
  /** Repeated reports of one occurrence are sent once. */
  occurrenceId: z.string().optional(),
  context: z.record(z.string(), z.unknown()).optional(),
  /** False only for a failure that no code caught. */
  handled: z.boolean().default(true),
});
/** As a caller writes it, without the defaults. */
export type FailureReport = z.input<typeof FailureReport>;

/** Neither member ever throws. */
export interface FailureReporter {
  /** Returns the event's id, or null when nothing was sent. */
  report(error: unknown, report: FailureReport): string | null;
  /** Records progress, which later reports carry as breadcrumbs. */
  stage(report: FailureReport): void;
}
