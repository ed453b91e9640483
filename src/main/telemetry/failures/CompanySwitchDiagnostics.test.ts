/*
 * Tests the life of a company switch against a recording reporter and a simulated clock. Each test
 * begins an attempt from company c1 to c2, then moves it by stages, acknowledgements or passing
 * time. What counts is what was reported, which outcomes were sent and which stages the
 * subscribers heard of.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CompanySwitchAcknowledgement } from "#shared/failures/companySwitchRecords.ts";
import { createRecordingReporter } from "#shared/failures/recordingReporter.fixture.ts";
import { CompanySwitchDiagnostics } from "./CompanySwitchDiagnostics.ts";

// The fake timers replace `Date` as well, so deadlines and measured durations move together.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function beginSwitch(isOnline = () => true) {
  const reporter = createRecordingReporter();
  let attempts = 0;
  const tracker = new CompanySwitchDiagnostics({ ...reporter, now: Date.now, id: () => `try-${++attempts}`, isOnline });
  const heard: (string | null)[] = [];
  tracker.subscribe((attempt) => heard.push(attempt?.stage ?? null));
  const attempt = tracker.begin({ accountId: "a1", companyId: "c1" }, "c2");
  // An acknowledgement that would complete the first attempt; each test overrides just the fields
  // it is about.
  const ready = { attemptId: "try-1", companyId: "c2", contextReady: true, portConnected: true, generation: 4 };
  const ack = (page: Partial<CompanySwitchAcknowledgement> = {}) =>
    tracker.ack({ ...ready, accessStatus: "ready", ...page });
  // Ordinary stage reports carry no outcome and vanish here, which leaves one entry per finished
  // attempt.
  const outcomes = () => reporter.stages.flatMap(({ context }) => context?.outcome ?? []);
  return { tracker, attempt, heard, ack, outcomes, reports: reporter.reports };
}

test("a switch is usable once the page of its own attempt and generation is ready", () => {
  const { attempt, heard, ack, outcomes, reports } = beginSwitch();
  attempt.record("ready_match", { contextLifecycleGeneration: 4 });
  attempt.awaitRenderer();
  // The first has a generation below 4 and the second names the wrong company. The third is
  // accepted but leaves the attempt open, the fourth ends it, and the fifth finds no attempt any
  // more.
  const answers = [ack({ generation: 3 }), ack({ companyId: "c1" }), ack({ portConnected: false }), ack(), ack()];
  // Would fire a deadline that was left behind, and the empty list of reports shows there is none.
  vi.runAllTimers();
  expect(answers).toEqual([false, false, true, true, false]);
  expect([heard, outcomes(), reports]).toEqual([["request", "ready_match", "renderer_ready", null], ["usable"], []]);
});

test("each new stage has 30 s, which repeating it doesn't prolong", () => {
  const { attempt, reports, outcomes } = beginSwitch();
  vi.advanceTimersByTime(29_000);
  // The new stage at 29 s moves the deadline to 59 s. Repeating it at 58 s adds to the timeline
  // but leaves that deadline, so one more second triggers the report.
  attempt.record("agent_switch");
  vi.advanceTimersByTime(29_000);
  attempt.record("agent_switch", { progress: 1 });
  vi.advanceTimersByTime(1000);
  const timeline = [{ stage: "request" }, { stage: "agent_switch" }, { data: { progress: 1 } }];
  expect(reports).toMatchObject([
    {
      code: "COMPANY_SWITCH_TIMEOUT",
      stage: "agent_switch",
      occurrenceId: "try-1",
      context: { durationMs: 59_000, timeline },
    },
  ]);
  expect(outcomes()).toEqual(["failed"]);
});

test("a switch that hangs offline is nobody's fault", () => {
  const { reports, outcomes } = beginSwitch(() => false);
  vi.runAllTimers();
  expect([reports, outcomes()]).toEqual([[], ["offline"]]);
});

test("the page's failure is reported with the page's own error", () => {
  const { ack, reports } = beginSwitch();
  // The name and stack come from the page, while the missing message is replaced by the default
  // one.
  ack({ accessStatus: "error", failureKind: "schema", errorName: "CheckError", errorStack: "at page" });
  expect(reports).toMatchObject([
    {
      code: "ACCESS_CONTEXT_FAILED",
      error: { name: "CheckError", message: "Target company access context failed", stack: "at page" },
      context: { schema: "AccessContextResponse", originProcess: "renderer", sourceContext: { companyId: "c1" } },
    },
  ]);
});

test("an attempt that was overtaken leaves the newer one alone", () => {
  const { tracker, attempt, reports } = beginSwitch();
  // From here on the first handle is stale: its calls must neither report a failure nor touch the
  // stage of try-2.
  tracker.begin(null, "c3");
  attempt.record("commit");
  attempt.fail(new Error("late"), "LATE");
  attempt.finish("noop");
  expect([tracker.current(), reports]).toMatchObject([{ attemptId: "try-2", stage: "request" }, []]);
});
