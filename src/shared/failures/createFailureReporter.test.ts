/*
 * Checks when a failure reporter sends, when it returns an earlier event's id instead, and when it
 * returns null. The fake `capture` numbers its events, so an id in an expectation tells which send
 * produced it. The last test covers the identity listener, which drops foreign messages and
 * outdated generations.
 */
import { expect, test, vi } from "vitest";
import { createFailureReporter, type FailureSinks } from "./createFailureReporter.ts";
import { createErrorReportIdentityListener } from "./errorReportIdentity.ts";

const REPORT = { component: "desktop", operation: "main", stage: "runtime", code: "BROKEN" };

function setUp() {
  // Counts only calls that reach this default; a reply scripted with a `Once` mock uses up no
  // number.
  let sent = 0;
  const capture = vi.fn<FailureSinks["capture"]>(() => `event-${++sent}`);
  const { report } = createFailureReporter({ capture, breadcrumb() {} });
  return { capture, report, occur: (occurrenceId: string) => report("failed", { ...REPORT, occurrenceId }) };
}

test("an occurrence is sent once, until 256 newer ones have pushed it out", () => {
  const { occur } = setUp();
  for (let n = 1; n <= 256; n++) occur(`o${n}`);
  // o1 is still known, o257 then pushes it out, o2 is still known, and o1 is sent afresh as the
  // 258th event. Looking up o1 didn't renew its place: age counts from the first send.
  expect(["o1", "o257", "o2", "o1"].map(occur)).toEqual(["event-1", "event-257", "event-2", "event-258"]);
});

test("without an occurrence it is the error object that counts", () => {
  const { report } = setUp();
  const error = new Error("same");
  expect([error, error, new Error("same")].map((thrown) => report(thrown, REPORT))).toEqual([
    "event-1",
    "event-1",
    "event-2",
  ]);
  // With an occurrence id only the occurrence is looked up, so an error object that was already
  // sent goes out again.
  expect(report(error, { ...REPORT, occurrenceId: "again" })).toBe("event-3");
});

test("what wasn't sent isn't remembered, and nothing throws", () => {
  const { capture, report, occur } = setUp();
  // The first call reports that nothing was sent, the second throws a SyntaxError inside the sink.
  // Neither is remembered, so the third attempt is sent.
  capture.mockReturnValueOnce(null).mockImplementationOnce(() => JSON.parse("{"));
  expect(["o", "o", "o"].map(occur)).toEqual([null, null, "event-1"]);
  // An unknown level fails the check before `capture` is reached.
  expect(report("failed", { ...REPORT, level: "loud" as "error" })).toBeNull();
});

test("a value that is no error is wrapped, and the defaults are filled in", () => {
  const { capture, report } = setUp();
  // The thrown value is neither an Error nor a string, so the report's code becomes the message
  // and the value is kept as the cause.
  report({ status: 500 }, REPORT);
  expect(capture.mock.lastCall).toMatchObject([
    { message: "BROKEN", cause: { status: 500 } },
    { kind: "operation_failure", level: "error", handled: true },
  ]);
});

test("a helper process follows only newer identities", () => {
  const apply = vi.fn();
  const listen = createErrorReportIdentityListener(apply);
  const identity = { accountId: "a", companyId: "c", email: null, name: null };
  const type = "error-report.identity";
  listen({ type, generation: 0, identity });
  listen({ type: "shutdown" });
  listen({ type, generation: 3, identity: null });
  listen({ type, generation: 2, identity });
  // Generation 0 counts, as the listener starts from -1. Generation 2 comes after 3 and is
  // ignored, so the null stays in force.
  expect(apply.mock.calls).toEqual([[identity], [null]]);
});
