/*
 * Tests the page's telemetry and error reporting together, from a tracked event or thrown error to
 * the body that reaches fetch. startReporting replaces fetch with a recorder and starts a real
 * client, and the function it returns flushes that client before giving the recorded events. The
 * client, the globals and localStorage are shared by the tests, so they are put back after each
 * one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { initRendererErrorReporting, setErrorReportAccount } from "./initRendererErrorReporting.ts";
import { collectDebugImages, errorReportingHub, pageReporter, setErrorReportingHub } from "./pageReporter.ts";
import { configureTelemetrySinks, trackTelemetryEvent } from "./trackTelemetryEvent.ts";

const REPORT = { component: "chat", operation: "send", stage: "request", code: "SEND_FAILED" };

afterEach(() => {
  // The client sits in a module variable, so without this the next test would begin with reporting
  // switched on.
  setErrorReportingHub(null);
  vi.unstubAllGlobals();
  localStorage.clear();
});

/** Gives the function that answers with what the service has received. */
function startReporting() {
  const events: unknown[] = [];
  vi.stubGlobal("fetch", async (_url: string, { body }: { body: string }) => {
    // The body consists of lines of JSON, and the third one holds the event that the tests
    // compare.
    events.push(JSON.parse(body.split("\n")[2] ?? ""));
    return new Response();
  });
  initRendererErrorReporting({ errorReportDsn: "https://key@reports.invalid/1" });
  return async () => {
    await errorReportingHub()?.flush();
    return events;
  };
}

test("an event reaches every sink, whatever the others do", () => {
  const sink = vi.fn();
  // One sink throws at once and one rejects later; the last must still get its event.
  configureTelemetrySinks({ sink: [() => JSON.parse("{"), () => Promise.reject(new Error("no handler")), sink] });
  trackTelemetryEvent("appstore_app_open", { app_id: "shop" });
  expect(sink.mock.calls).toEqual([[{ name: "appstore_app_open", properties: { app_id: "shop" } }]]);
});

test("a wrong event is reported once instead of being thrown or sent", async () => {
  const received = startReporting();
  const sink = vi.fn();
  configureTelemetrySinks({ sink });
  trackTelemetryEvent("appstore_app_open", { app_id: "" });
  // Both calls use the event's name as occurrence id, so the second failure adds no report.
  trackTelemetryEvent("appstore_app_open", { app_id: "" });
  expect(sink).not.toHaveBeenCalled();
  expect(await received()).toMatchObject([
    { tags: { error_kind: "contract_failure" }, contexts: { failure: { eventName: "appstore_app_open" } } },
  ]);
});

test("a report is grouped by its place, and names the account it concerns", async () => {
  const occurrence = { ...REPORT, occurrenceId: "o1" };
  // No client has been started yet, so the answer is null. The same occurrence is reported again
  // below and must get through: an attempt without a client doesn't use up its id.
  expect(pageReporter.report("too early", occurrence)).toBeNull();
  const received = startReporting();
  setErrorReportAccount({ accountId: "a1", companyId: "c1", email: "ann@acme.example", name: null });
  pageReporter.stage(occurrence);
  pageReporter.report("failed", occurrence);
  // A sourceContext object goes out as the account context and, even with a null accountId, takes
  // the place of the user set above.
  pageReporter.report("failed", { ...REPORT, context: { sourceContext: { accountId: null } } });
  const [first, second] = await received();
  expect(first).toMatchObject({
    tags: { process: "renderer", component: "chat" },
    fingerprint: ["chat", "send", "request", "SEND_FAILED"],
    user: { id: "a1", email: "ann@acme.example" },
    breadcrumbs: [{ category: "chat.send", data: { occurrenceId: "o1" } }],
  });
  expect(second).toHaveProperty("contexts.account", { accountId: null });
  expect(second).not.toHaveProperty("user");
});

test("an uncaught error is reported once, and survives a reload before it was sent", async () => {
  // This fetch never settles, so the report is still unsent when the next client starts.
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  initRendererErrorReporting({ errorReportDsn: "https://key@reports.invalid/1" });
  const error = new Error("uncaught");
  dispatchEvent(new ErrorEvent("error", { error }));
  // The same error object is dispatched twice, yet one report is expected.
  dispatchEvent(new ErrorEvent("error", { error }));
  await Promise.resolve();
  // Starting a second client plays the part of the reload: it has to find the stored report and
  // send it, after which the storage is empty.
  expect(await startReporting()()).toMatchObject([
    { exception: { values: [{ value: "uncaught", mechanism: { handled: false } }] } },
  ]);
  expect(localStorage).toHaveLength(0);
});

test("debug images name the scripts of the error's stack only, and go with its report", async () => {
  const received = startReporting();
  const stackIn = (script: string) => `Error\n    at run (https://app.invalid/${script}:1:2)`;
  // The keys are stack texts and the values are debug ids. Both scripts are registered, but the
  // error's stack names b.js alone, so id-a must not appear.
  vi.stubGlobal("_debugIds", { [stackIn("a.js")]: "id-a", [stackIn("b.js")]: "id-b" });
  const error = Object.assign(new Error(), { stack: stackIn("b.js") });
  const images = [{ type: "sourcemap", code_file: "https://app.invalid/b.js", debug_id: "id-b" }];
  expect(collectDebugImages(error)).toEqual(images);
  pageReporter.report(error, REPORT);
  expect(await received()).toMatchObject([{ debug_meta: { images } }]);
  expect(collectDebugImages("text")).toEqual([]);
});
