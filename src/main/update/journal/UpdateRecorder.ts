/*
 * Spreads each event of an update over up to three receivers. `stage` and `failure` write to the
 * journal and the failure reporter, `note` writes to the log, and the methods below them combine
 * these with fixed codes and levels. The journal keeps only its listed fields, while the log and
 * the reports get all the facts.
 */
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger, LogLevel } from "#shared/logging/Logger.ts";
import type { UpdateFacts, UpdateJournal } from "./UpdateJournal.ts";

/** Facts of an update, with whatever else the log and a failure report are to hold. */
export type UpdateEvent = UpdateFacts & Record<string, unknown>;

interface Failure {
  error?: unknown;
  level?: "warning" | "error";
  kind?: string;
  operation?: string;
}

/** Tells the log, the failure reports and the journal what an update does. */
export class UpdateRecorder {
  constructor(
    readonly journal: UpdateJournal,
    private readonly log: Logger,
    private readonly reporter: FailureReporter,
  ) {}

  /** A step that went as it should. */
  stage(stage: string, code: string, facts: UpdateEvent): void {
    // The order matters: facts may replace the outcome "recorded", as `installOutcome` does with
    // "succeeded", but never the stage or the code.
    this.journal.append({ outcome: "recorded", ...facts, stage, code });
    this.reporter.stage(reportOf(stage, code, facts));
  }

  /**
   * Here the journal's outcome is "failed" whatever the facts say. Without an error, one is made
   * from `facts.message` or else the code, and the kind becomes "state_failure" instead of
   * "operation_failure".
   */
  failure(stage: string, code: string, facts: UpdateEvent, { error, level, kind, operation }: Failure = {}): void {
    this.journal.append({ ...facts, stage, code, outcome: "failed" });
    this.reporter.report(error ?? new Error(typeof facts.message === "string" ? facts.message : code), {
      ...reportOf(stage, code, facts),
      ...(operation && { operation }),
      kind: kind ?? (error === undefined ? "state_failure" : "operation_failure"),
      level: level ?? "error",
    });
  }

  note(level: LogLevel, event: string, facts: UpdateEvent): void {
    this.log[level](`[update-telemetry] ${event}`, facts);
  }

  checkResult(status: "available" | "not-available" | "error", facts: UpdateEvent): void {
    const isFailure = status === "error";
    this.note(isFailure ? "error" : "warn", "check_result", { status, ...facts });
    const code = {
      available: "UPDATE_AVAILABLE",
      "not-available": "UPDATE_NOT_AVAILABLE",
      error: "UPDATE_CHECK_FAILED",
    };
    // Being offline is no failure of ours, unless the user has asked or must have the update.
    const isReported =
      isFailure && (facts.trigger === "manual" || facts.mandatory === true || facts.errorCategory !== "network");
    // A failed check with the trigger "manual" is a failure even when offline. A background one
    // with the category "network" goes through `stage`, still with the code UPDATE_CHECK_FAILED.
    // An error without a category is reported.
    this[isReported ? "failure" : "stage"]("check", code[status], { status, ...facts });
  }

  downloadResult(status: "completed" | "failed", facts: UpdateEvent): void {
    const isFailure = status === "failed";
    this.note(isFailure ? "error" : "warn", "download_result", { status, ...facts });
    if (isFailure) this.failure("download", "UPDATE_DOWNLOAD_FAILED", { status, ...facts });
    else this.stage("download", "UPDATE_DOWNLOAD_COMPLETED", { status, ...facts });
  }

  /** Something has not answered in its time. Whether it failed is open. */
  unconfirmed(stage: "check" | "download" | "install", facts: UpdateEvent): void {
    this.note("error", `${stage}_watchdog_timeout`, facts);
    // For "install" this gives UPDATE_INSTALL_UNCONFIRMED, the same code as
    // `installOutcome("unconfirmed")`. The stage tells them apart: "install" here,
    // "next_launch_verify" there.
    this.failure(stage, `UPDATE_${stage.toUpperCase()}_UNCONFIRMED`, facts, { level: "warning" });
  }

  helperUnavailable(facts: UpdateEvent, error?: unknown): void {
    this.note("warn", "windows_update_helper_launch_failed", facts);
    this.failure("helper_launch", "UPDATE_HELPER_UNAVAILABLE", facts, { error, level: "warning" });
  }

  installOutcome(outcome: "succeeded" | "unconfirmed" | "failed", facts: UpdateEvent): void {
    // The outcome comes last so that it wins over one in the facts.
    const event = { ...facts, outcome };
    this.note(outcome === "failed" ? "error" : "warn", "install_completed", event);
    if (outcome === "failed") this.failure("next_launch_verify", "UPDATE_INSTALL_NOT_APPLIED", event);
    else this.stage("next_launch_verify", `UPDATE_INSTALL_${outcome.toUpperCase()}`, event);
  }
}

function reportOf(stage: string, code: string, facts: UpdateEvent) {
  // The attempt id comes first, then the session id; with neither, the report has no occurrence
  // id.
  const occurrenceId = [facts.attemptId, facts.updateSessionId].find((id) => typeof id === "string") as
    | string
    | undefined;
  return { component: "update", operation: "update", stage, code, occurrenceId, context: facts };
}
