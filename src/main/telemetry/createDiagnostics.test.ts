/*
 * Follows error and crash reports from a launch of the app to the test service that receives them.
 * setUp makes one user data folder, and each launch builds a new shell and new diagnostics on it,
 * so what one launch leaves on disk is found by the next. No process ends here: a launch counts as
 * lost when a later one starts and neither settleCleanExit nor markFatalReported was called on it.
 * The delivered helper flushes and returns what the service got from the whole test, not from one
 * launch.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { createDiagnostics } from "./createDiagnostics.ts";
import { startServices } from "./diagnostics.fixture.ts";
import { LogTailBuffer } from "./failures/LogTailBuffer.ts";
import { PendingCrashReplay } from "./failures/PendingCrashReplay.ts";

const REPORT = { component: "desktop", operation: "main", stage: "runtime", code: "BROKEN" };

async function setUp() {
  const { services, settings } = await startServices();
  const userData = temporaryFolder();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  let isOver = false;
  onTestFinished(() => {
    isOver = true;
    warn.mockRestore();
  });
  function launch({ offline = false } = {}) {
    const shell = createTestShell({ userData, isPackaged: true, bridges: { "bridge.js": () => {} } });
    const fetch: typeof globalThis.fetch = async (...request) => {
      // What still waits would be tried again for ever, on the clocks of the tests to come.
      if (isOver) return new Response();
      // The launch works as usual but for its requests, so its reports stay undelivered.
      if (offline) throw new Error("offline");
      return globalThis.fetch(...request);
    };
    const diagnostics = createDiagnostics({ shell, isQuitting: () => false, fetch });
    const folder = join(shell.app.path("appData"), "Korvane-diagnostics", "prod");
    const start = () => diagnostics.startReporting(settings.errorReportDsn);
    async function delivered() {
      // Asserted here, so that a report still waiting fails at the flush and not later as a
      // missing entry.
      expect(await diagnostics.reporter.flush(20_000)).toBe(true);
      return services.errorReports();
    }
    return { ...diagnostics, shell, folder, start, delivered };
  }
  return { launch, services };
}

test("a report arrives with its tags, its user, the stages before it and its causes, all masked", async () => {
  const { start, reporter, log, shell, delivered } = (await setUp()).launch();
  // Reporting hasn't started, so there is no event id to return, and the report doesn't turn up
  // among those delivered.
  expect(reporter.report("too early", REPORT)).toBeNull();
  start();
  reporter.applyErrorReportIdentity({ accountId: "a1", companyId: "c1", email: null, name: "Ann" });
  // A stage is no report of its own. It travels as a breadcrumb of the reports that follow.
  reporter.stage({ ...REPORT, code: "STARTED", context: { step: 1 } });
  // Two things to mask in one error: the home folder, which becomes "~", and the token in the
  // cause.
  const error = new TypeError(`no ${shell.app.path("home")}/file`, { cause: new Error("Bearer abcdefgh123") });
  // The value "t" looks harmless, so it is the name accessToken that gets it redacted; tries
  // passes unchanged.
  const eventId = reporter.report(error, { ...REPORT, handled: false, context: { accessToken: "t", tries: 2 } });
  // The null sourceContext takes the user off this one report, although an identity is set.
  reporter.report("signed out", { ...REPORT, kind: "state_failure", context: { sourceContext: null } });

  const [first, second] = await delivered();
  // The comparison is exact, so a further field with a value would fail it. The cause stands
  // before the error that was thrown.
  expect(first).toEqual({
    event_id: eventId,
    timestamp: expect.any(Number),
    platform: "node",
    level: "error",
    release: "korvane-desktop@0.0.0",
    environment: "prod",
    user: { id: "a1", username: "Ann" },
    tags: {
      process: "main",
      session_id: log.sessionId,
      component: "desktop",
      operation: "main",
      stage: "runtime",
      error_code: "BROKEN",
      error_kind: "operation_failure",
    },
    contexts: { account: { accountId: "a1", companyId: "c1" }, failure: { accessToken: "[redacted]", tries: 2 } },
    breadcrumbs: [
      expect.objectContaining({ category: "desktop.main", message: "runtime", data: { code: "STARTED", step: 1 } }),
    ],
    exception: {
      values: [
        expect.objectContaining({ value: "Bearer [redacted]" }),
        {
          type: "TypeError",
          value: "no ~/file",
          mechanism: { type: "generic", handled: false },
          stacktrace: { frames: expect.arrayContaining([expect.objectContaining({ lineno: expect.any(Number) })]) },
        },
      ],
    },
  });
  // A state failure carries a fingerprint made of its component, operation, stage and code.
  expect([second?.user, second?.fingerprint]).toEqual([undefined, ["desktop", "main", "runtime", "BROKEN"]]);
});

test("a lost launch is told once, however many launches it takes, and one that ended in order never", async () => {
  const { launch } = await setUp();
  // This launch is left unsettled, which is what makes it lost for the next one.
  const lost = launch();
  lost.start();
  lost.log.warn("[auth] last words, password: hunter2");

  const offline = launch({ offline: true });
  offline.start();
  // The flush fails, so the loss stays in the pending file for a later launch.
  expect(await offline.reporter.flush()).toBe(false);
  // This launch ends in order, so the first one remains the only loss to tell.
  offline.crashSession.settleCleanExit();
  const pendingPath = join(lost.folder, "crash-session.pending.json");
  // Read now, because the file is gone once the report has been delivered.
  const [marker] = new PendingCrashReplay(pendingPath).list();

  const online = launch();
  online.start();
  await online.delivered();
  expect(existsSync(pendingPath)).toBe(false);
  // A launch whose fatal error was reported isn't told again as lost, so the last launch has
  // nothing to add.
  online.crashSession.markFatalReported();

  const last = launch();
  last.start();
  // One report in all, with the occurrence id from the marker as its event id, less the dashes.
  // The id is thus settled before any launch manages to send it.
  expect(await last.delivered()).toMatchObject([
    {
      event_id: marker?.occurrenceId.replaceAll("-", ""),
      tags: { error_code: "MAIN_PROCESS_LOST" },
      contexts: {
        failure: { previousPid: process.pid, recoveredOnNextLaunch: true },
        log_tail: { entries: [expect.stringMatching(/Z main warn \[auth\] last words, password=\[redacted\]$/)] },
      },
    },
  ]);
});

test("an early failure waits in its journal until the service has really taken it", async () => {
  const { launch, services } = await setUp();
  const failed = launch();
  // An empty address leaves reporting off, so the failure that follows has to go to the journal.
  expect(failed.startReporting("")).toBe(false);
  failed.recordEarlyFailure(new RangeError("too soon"));
  // Keeps this launch from being reported as lost on top of its early failure.
  failed.crashSession.markFatalReported();
  const journal = join(failed.folder, "early-startup.json");

  const mend = services.addFault({ path: "/api/*", status: 503 });
  const next = launch();
  next.start();
  // Reporting has started by now, so this must add nothing: the list at the end holds the
  // RangeError alone.
  next.recordEarlyFailure(new Error("no longer early"));
  // While the service answers 503 the report isn't taken, and the journal has to stay.
  expect([await next.reporter.flush(), existsSync(journal)]).toEqual([false, true]);
  // From here the same launch gets the report through by itself, without another start.
  mend();
  await expect.poll(() => existsSync(journal), { timeout: 20_000 }).toBe(false);
  expect(services.errorReports()).toMatchObject([
    {
      tags: { error_code: "EARLY_STARTUP_FAILED", stage: "before_sdk" },
      exception: { values: [{ type: "RangeError", value: "too soon" }] },
    },
  ]);
});

test("the five newest lost launches are kept", async () => {
  const { launch } = await setUp();
  // None of the seven is settled, so each leaves a loss behind, and the two oldest are given up.
  for (let n = 0; n < 7; n++) launch().startReporting("");
  const last = launch();
  last.start();
  expect(await last.delivered()).toHaveLength(5);
});

test("a page that dies is reported, and one that hangs once for each hang", async () => {
  const { start, watchProcesses, processLossMonitor, shell, delivered } = (await setUp()).launch();
  start();
  watchProcesses();
  const window = shell.windows.create({ page: "index.html", bridge: "bridge.js", width: 800, height: 600 });
  await new Promise<void>((loaded) => window.on("finished-loading", loaded));
  // The hang below follows with no "responsive" in between, so this notice and that hang count as
  // one and make one report.
  processLossMonitor.unresponsive(window.id);
  // Listens before the hang begins, so the event can't be missed.
  const awake = new Promise<void>((resolve) => window.on("responsive", resolve));
  await shell.test.page().hang(1);
  await awake;
  // The page has answered since, so this is a new hang and makes the second report.
  await shell.test.page().hang(1);
  await shell.test.page().crash();
  // A clean exit is no loss, so the list ends with the crashed page.
  processLossMonitor.gone("helper", { reason: "clean-exit" });
  const hang = { tags: { error_code: "RENDERER_UNRESPONSIVE" } };
  expect(await delivered()).toMatchObject([
    hang,
    hang,
    {
      tags: { error_code: "PROCESS_LOST", component: "renderer" },
      contexts: { failure: { webContentsId: window.id }, log_tail: { process: "renderer" } },
    },
  ]);
});

test("the log tail stays within its lines and its size", () => {
  const tail = new LogTailBuffer({ lines: 2, characters: 10 });
  // The blank text is skipped and not counted: with room for two lines, "c" pushes out "a", and
  // droppedLines is 1.
  for (const text of ["a", " \n", "b", "c"]) tail.push("main", "info", text);
  expect(tail.snapshot("main")).toMatchObject({
    entries: [{ text: "b" }, { text: "c" }],
    truncated: true,
    droppedLines: 1,
  });
  // Twenty characters are cut to the ten that fit, which leaves no room for "b" and "c".
  tail.push("main", "info", "x".repeat(20));
  expect(tail.snapshot("main").entries).toMatchObject([{ text: "x".repeat(10) }]);
});
