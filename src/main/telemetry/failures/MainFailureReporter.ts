import { type ErrorReportIdentity, ifValid, z } from "@korvane/protocol";
import {
  type CheckedFailureReport,
  createFailureReporter,
  failureFingerprint,
  failureTags,
} from "#shared/failures/createFailureReporter.ts";
import { DebugImage } from "#shared/failures/DebugImage.ts";
import {
  type ErrorReportClient,
  type ErrorReportClientOptions,
  type EventDetails,
  startErrorReportClient,
} from "#shared/failures/ErrorReportClient.ts";
import type { FailureReport, FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { LogTailBuffer } from "./LogTailBuffer.ts";

const DebugImages = z.array(DebugImage);
const GROUPED_KINDS = new Set(["state_failure", "process_loss"]);
const CODES_WITH_LOG_TAIL = new Set([
  "MAIN_FATAL",
  "MAIN_PROCESS_LOST",
  "AGENT_PROCESS_LOST",
  "AGENT_STARTUP_TOKEN_FAILED",
  "RENDERER_PORT_DELIVERY_EXHAUSTED",
]);

/** The main process's reporter. It exists from the first line on, and answers null until its client has started. */
export class MainFailureReporter implements FailureReporter {
  private client: ErrorReportClient | null = null;
  private logTail: LogTailBuffer | null = null;
  private readonly reporter = createFailureReporter({
    capture: (error, report) => this.client?.capture(error, this.detailsOf(report)) ?? null,
    breadcrumb: ({ component, operation, stage, code, context }) =>
      this.client?.addBreadcrumb({
        category: `${component}.${operation}`,
        message: stage,
        level: "info",
        data: { code, ...context },
      }),
  });

  readonly report = this.reporter.report;
  readonly stage = this.reporter.stage;

  /** True when no report waits any more. */
  readonly flush = async (timeoutMs?: number): Promise<boolean> => this.client?.flush(timeoutMs) ?? true;

  readonly applyErrorReportIdentity = (identity: ErrorReportIdentity | null): void =>
    this.client?.setIdentity(identity);

  get isRunning(): boolean {
    return this.client !== null;
  }

  /** For an event that has a form of its own. */
  get errorReportClient(): ErrorReportClient | null {
    return this.client;
  }

  initErrorReporting(options: Omit<ErrorReportClientOptions, "platform">): boolean {
    this.client = startErrorReportClient({ ...options, platform: "node" });
    return this.isRunning;
  }

  setFailureLogTail(logTail: LogTailBuffer): void {
    this.logTail = logTail;
  }

  /** Reports a failure of an earlier launch, and calls back once the service has it: only then may it be forgotten. */
  replay(error: Error, report: FailureReport, onDelivered: () => void): void {
    const eventId = this.report(error, { ...report, context: { ...report.context, recoveredOnNextLaunch: true } });
    if (eventId) this.client?.whenAnswered(eventId, onDelivered);
  }

  /** Sends an error as it is, without a report's fields and without looking whether it was sent before. */
  captureError(error: Error, tags: Record<string, string>, contexts?: EventDetails["contexts"]): void {
    this.client?.capture(error, { tags, contexts });
  }

  private detailsOf(report: CheckedFailureReport): EventDetails {
    const { context = {}, occurrenceId, level, handled, kind } = report;
    return {
      level,
      handled,
      tags: failureTags(report),
      fingerprint: GROUPED_KINDS.has(kind) ? failureFingerprint(report) : undefined,
      contexts: { failure: { ...context, occurrenceId }, ...this.logTailOf(report) },
      sourceContext: "sourceContext" in context ? (context.sourceContext ?? null) : undefined,
      debugImages: ifValid(DebugImages, context.debugImages),
      ...earlierLaunchOf(report),
    };
  }

  private logTailOf({ kind, code, component }: CheckedFailureReport): EventDetails["contexts"] {
    if (!this.logTail || !(kind === "process_loss" || CODES_WITH_LOG_TAIL.has(code))) return {};
    const tail = this.logTail.snapshot(component);
    const entries = tail.entries.map(({ t, source, level, text }) => `${t} ${source} ${level} ${text}`);
    return { log_tail: { ...tail, entries } };
  }
}

/** The event id follows from the occurrence, so that the service knows a repeated replay for the same event. */
function earlierLaunchOf({ context, occurrenceId }: CheckedFailureReport): EventDetails {
  if (context?.recoveredOnNextLaunch !== true) return {};
  const { originalRelease: release, originalEnvironment } = context;
  return {
    eventId: occurrenceId?.replaceAll("-", ""),
    ...(typeof release === "string" && { release, environment: String(originalEnvironment) }),
  };
}
