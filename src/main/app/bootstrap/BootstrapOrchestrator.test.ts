/*
 * Runs the orchestrator with stub phases that note their names in `story`, and checks order,
 * gates, reports and the failure dialog. `orchestrate` takes the names of the phases that should
 * fail, and options that replace the stubs. The tests cover early arrivals, failures that stop
 * nothing, failures that end the start, recovery and quitting.
 */
import { expect, test, vi } from "vitest";
import { createRecordingReporter } from "#shared/failures/recordingReporter.fixture.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { type BootstrapOptions, BootstrapOrchestrator } from "./BootstrapOrchestrator.ts";

const failure = new Error("broken");

function orchestrate(failing: string[] = [], options: Partial<BootstrapOptions<object>> = {}) {
  const story: string[] = [];
  const phase =
    <Services>(name: string, services: Services) =>
    async () => {
      // Noted before the throw, so a failing phase still appears in the story as the last one
      // begun.
      story.push(name);
      if (failing.includes(name)) throw failure;
      return services;
    };
  const windowManager = { ensureMain: () => ({ focus: () => void story.push("focus") }) };
  const [log, reporter, showStartupFailure] = [createRecordingLogger(), createRecordingReporter(), vi.fn()];
  const bootstrap = new BootstrapOrchestrator(
    {
      infrastructure: phase("infrastructure", { sqlite: "open" }),
      migration: phase("migration", undefined),
      auth: phase("auth", { auth: "restored" }),
      agent: phase("agent", { agent: "forked" }),
      window: phase("window", { windowManager }),
      deferred: phase("deferred", undefined),
    },
    {
      log,
      reporter,
      // Reports can't be flushed in any of these tests, so each dialog seen below also shows that
      // a failed flush doesn't hold it back.
      flushReports: () => Promise.reject(new Error("offline")),
      isQuitting: () => false,
      deliverDeepLink: (url) => story.push(url),
      onStartupFailure: () => false,
      showStartupFailure,
      ...options,
    },
  );
  const reported = () => reporter.reports.map(({ stage, code }) => `${stage} ${code}`);
  return { bootstrap, story, log, reported, showStartupFailure };
}

test("links and second launches that come early are served once the window is there", async () => {
  const { bootstrap, story } = orchestrate();
  // Both calls come before `run`, so they wait at the gates. The first has no link and focuses the
  // window; the second has one and delivers it without focusing.
  const early = [bootstrap.handleSecondInstance(["app"]), bootstrap.handleSecondInstance(["app", "korvane://inbox"])];
  await Promise.all([...early, bootstrap.run()]);

  // `deferred` comes before the waiting calls although the window gate is already open: `run`
  // enters that phase without a pause, while whatever awaits a gate continues only in a later
  // microtask.
  expect(story.slice(0, 6)).toEqual(["infrastructure", "migration", "auth", "agent", "window", "deferred"]);
  // Sorted, because the order of these two among themselves is not part of what is tested.
  expect(story.slice(6).sort()).toEqual(["focus", "korvane://inbox"]);
});

test("a failing migration or deferred phase is reported and stops nothing", async () => {
  const { bootstrap, reported, showStartupFailure } = orchestrate(["migration", "deferred"]);
  await bootstrap.run();
  await bootstrap.whenReady;
  // Polled, because `run` doesn't await the deferred phase and its report may come later.
  await expect.poll(reported).toEqual(["migration MIGRATION_FALLBACK", "deferred DEFERRED_STARTUP_FAILED"]);
  expect(showStartupFailure).not.toHaveBeenCalled();
});

test("a failing phase fails every gate that isn't open, and a dropped link is logged without its query", async () => {
  const { bootstrap, story, log, reported, showStartupFailure } = orchestrate(["auth"]);
  // The link waits for the auth gate, which fails. `routeDeepLink` logs that and resolves, so
  // `Promise.all` doesn't reject.
  await Promise.all([bootstrap.routeDeepLink("korvane://auth/callback?sessionId=secret"), bootstrap.run()]);

  const { whenInfrastructureReady, whenAuthReady, whenAgentReady, whenWindowReady, whenReady } = bootstrap;
  const gates = [whenInfrastructureReady, whenAuthReady, whenAgentReady, whenWindowReady, whenReady];
  // The infrastructure gate was opened before auth failed and keeps its value; failing all the
  // gates afterwards changes only the other four.
  expect(await Promise.allSettled(gates)).toMatchObject([
    { value: { sqlite: "open" } },
    ...Array(4).fill({ reason: failure }),
  ]);
  expect(bootstrap.currentServices).toEqual({ sqlite: "open" });
  expect(story.at(-1)).toBe("auth");
  expect(reported()).toEqual(["auth STARTUP_FAILED"]);
  expect(showStartupFailure.mock.calls).toEqual([[failure]]);
  // What is logged is `auth/callback`, without the `sessionId` in the query.
  expect(log.lines.find(({ level }) => level === "warn")?.details).toEqual(["auth/callback", failure]);
});

// A hook that answers true suppresses the dialog. One that rejects counts as no recovery: it adds
// a report of its own, and the dialog follows.
test.each([
  { hook: async () => true, dialogs: 0, more: [] },
  { hook: () => Promise.reject(failure), dialogs: 1, more: ["recovery STARTUP_RECOVERY_FAILED"] },
])("only a recovery that works replaces the dialog (%#)", async ({ hook, dialogs, more }) => {
  const { bootstrap, reported, showStartupFailure } = orchestrate(["window"], { onStartupFailure: hook });
  await bootstrap.run();
  expect(reported()).toEqual(["window STARTUP_FAILED", ...more]);
  expect(showStartupFailure).toHaveBeenCalledTimes(dialogs);
});

test("a quit ends start-up before the next phase, and is no failure", async () => {
  // Turns true once the auth phase has begun. That phase still finishes, and the check before the
  // agent phase throws. `story` is declared only on the next line, which works because nothing
  // calls this before `run`.
  const isQuitting = (): boolean => story.includes("auth");
  const { bootstrap, story, reported, showStartupFailure } = orchestrate([], { isQuitting });
  await bootstrap.run();

  // The gates that are still closed fail on a quit too, so nobody is left waiting, but nothing is
  // reported.
  await expect(bootstrap.whenAgentReady).rejects.toThrow("quitting");
  expect({ last: story.at(-1), reported: reported() }).toEqual({ last: "auth", reported: [] });
  expect(showStartupFailure).not.toHaveBeenCalled();
});
