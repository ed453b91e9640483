/*
 * Tracks one company switch at a time, from the request until a page can use the new company, it
 * fails or its time runs out. `begin` returns a handle bound to its attempt, through which the
 * main process records stages; the page answers through `ack`. Each stage goes to the reporter,
 * and subscribers hear of new stages and of the end. All of this works on the single `running`
 * record, whose timer reports a stage that lasts too long.
 */
import type { AppContext } from "@korvane/protocol";
import type { CompanySwitchAcknowledgement, CompanySwitchAttempt } from "#shared/failures/companySwitchRecords.ts";
import type { FailureReport, FailureReporter } from "#shared/failures/FailureReporter.ts";
import { rebuildError } from "#shared/failures/rebuildError.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";

type Details = Record<string, unknown>;

/** `record` and `fail` do nothing once the attempt has ended or another has begun. */
export interface CompanySwitchHandle {
  attemptId: string;
  record(stage: string, data?: Details): void;
  finish(outcome: string): void;
  fail(error: unknown, code: string, extraContext?: Details): void;
  /** The main process has done its part; a page's acknowledgement ends the attempt. */
  awaitRenderer(): void;
}

export interface CompanySwitchOptions extends FailureReporter {
  now: () => number;
  id: () => string;
  isOnline: () => boolean;
}

interface Tracked {
  attempt: CompanySwitchAttempt;
  /**
   * Collects the data of all stages; a later value replaces an earlier one under the same key.
   */
  context: Details;
  timeline: { stage: string; at: number; data?: Details }[];
  deadline?: NodeJS.Timeout;
}

/**
 * Applies to a single stage, so a switch that keeps reaching new stages may take longer in total.
 */
const STAGE_DEADLINE_MS = 30_000;
const MAX_TIMELINE_ENTRIES = 48;

/** Follows a company switch through main process, agent and page, and reports the stage at which one gets stuck. */
export class CompanySwitchDiagnostics {
  private readonly listeners = new ListenerSet<[CompanySwitchAttempt | null]>();
  private running: Tracked | null = null;

  constructor(private readonly options: CompanySwitchOptions) {}

  begin(source: AppContext | null, targetCompanyId: string): CompanySwitchHandle {
    // The previous attempt is dropped without an outcome; without this its timer would later fail
    // the new attempt.
    clearTimeout(this.running?.deadline);
    const attemptId = this.options.id();
    const accountId = source?.accountId ?? null;
    const tracked: Tracked = {
      attempt: { attemptId, accountId, targetCompanyId, startedAt: this.options.now(), stage: "request" },
      context: { sourceContext: source && { ...source }, targetCompanyId },
      timeline: [],
    };
    this.running = tracked;
    // `record` starts the deadline and notifies only when the stage changes. The attempt is
    // created in the stage "request", so both are done here by hand.
    this.restartDeadline(tracked);
    this.record("request");
    this.notify();

    // Compares the record itself, so a handle that was kept too long can't write into a newer
    // attempt.
    const record = (stage: string, data?: Details) => {
      if (this.running === tracked) this.record(stage, data);
    };
    return {
      attemptId,
      record,
      awaitRenderer: () => record("renderer_ready"),
      // Not bound to the running attempt: an overtaken one can still send its own outcome, and
      // `finish` leaves the newer one in place.
      finish: (outcome) => this.finish(tracked, outcome),
      fail: (...failure) => {
        if (this.running === tracked) this.fail(...failure);
      },
    };
  }

  current(): CompanySwitchAttempt | null {
    // A copy, because the tracked attempt changes with each stage and callers mustn't alter it.
    return this.running && { ...this.running.attempt };
  }

  subscribe(listener: (attempt: CompanySwitchAttempt | null) => void): () => void {
    return this.listeners.add((attempt) => listener(attempt && { ...attempt }));
  }

  record(stage: string, data?: Details): void {
    const tracked = this.running;
    if (!tracked) return;
    const isNewStage = stage !== tracked.attempt.stage;
    if (isNewStage) this.restartDeadline(tracked);
    tracked.attempt.stage = stage;
    Object.assign(tracked.context, data);
    // A new array each time, so that a report already handed over keeps the timeline it was given.
    // Beyond 48 entries the oldest fall out.
    tracked.timeline = [...tracked.timeline, { stage, at: this.options.now(), data }].slice(-MAX_TIMELINE_ENTRIES);
    this.options.stage(this.describe(tracked, "STAGE"));
    if (isNewStage) this.notify();
  }

  fail(error: unknown, code: string, extraContext?: Details): void {
    const tracked = this.running;
    if (!tracked) return;
    Object.assign(tracked.context, extraContext);
    // Reported before `finish`, which forgets the attempt and sends the outcome "failed".
    this.options.report(error, this.describe(tracked, code));
    this.finish(tracked, "failed");
  }

  /** False for an acknowledgement of another attempt, or from a page that still holds an earlier context. */
  ack(page: CompanySwitchAcknowledgement): boolean {
    const tracked = this.running;
    if (tracked?.attempt.attemptId !== page.attemptId || tracked.attempt.targetCompanyId !== page.companyId)
      return false;
    // Known only once a stage has recorded it; until then any generation is accepted. With 4
    // recorded, a page at 3 still holds the earlier context and is turned away.
    const generation = tracked.context.contextLifecycleGeneration;
    if (typeof generation === "number" && page.generation < generation) return false;

    // Recorded even if the page isn't ready yet. The first such answer may open the stage and its
    // deadline, but repeated ones don't prolong it.
    this.record("renderer_ready", { renderer: page });
    if (page.accessStatus === "error") this.failAccess(page);
    else if (page.contextReady && page.portConnected && page.accessStatus === "ready") this.finish(tracked, "usable");
    return true;
  }

  /**
   * Ends tracking quietly: no report and no outcome, but subscribers are told that nothing is
   * running.
   */
  dispose(): void {
    clearTimeout(this.running?.deadline);
    this.running = null;
    this.notify();
  }

  private failAccess(page: CompanySwitchAcknowledgement): void {
    const message = page.errorMessage || "Target company access context failed";
    this.fail(rebuildError({ name: page.errorName, message, stack: page.errorStack }), "ACCESS_CONTEXT_FAILED", {
      schema: page.failureKind === "schema" ? "AccessContextResponse" : undefined,
      issues: page.issues,
      debugImages: page.debugImages,
      originProcess: "renderer",
    });
  }

  private finish(tracked: Tracked, outcome: string): void {
    clearTimeout(tracked.deadline);
    this.options.stage(this.describe(tracked, "OUTCOME", { outcome }));
    // Cleared before notifying, so that subscribers receive null. If a newer attempt is running,
    // it stays and is what they receive.
    if (this.running === tracked) this.running = null;
    this.notify();
  }

  private restartDeadline(tracked: Tracked): void {
    clearTimeout(tracked.deadline);
    // `begin`, `finish` and `dispose` all clear this timer, so when it fires, its attempt is still
    // the running one and `fail` reports the right switch. Offline, the attempt ends without a
    // failure report.
    tracked.deadline = setTimeout(() => {
      if (!this.isOnline()) return this.finish(tracked, "offline");
      const error = new Error("Company switch stage did not become ready before the diagnostic deadline");
      this.fail(error, "COMPANY_SWITCH_TIMEOUT");
    }, STAGE_DEADLINE_MS).unref();
  }

  private isOnline(): boolean {
    try {
      return this.options.isOnline();
    } catch {
      // Not knowing is no reason to keep quiet about a switch that hangs.
      return true;
    }
  }

  private describe({ attempt, context, timeline }: Tracked, code: string, more?: Details): FailureReport {
    const { attemptId, stage, startedAt } = attempt;
    return {
      component: "auth",
      operation: "company_switch",
      stage,
      code,
      occurrenceId: attemptId,
      context: { ...context, attemptId, durationMs: this.options.now() - startedAt, timeline, ...more },
    };
  }

  private notify(): void {
    this.listeners.emit(this.current());
  }
}
