/*
 * Runs the quit guard, the shutdown sequence and the uncaught-exception handler on a fake clock,
 * so waits of up to a minute take no real time. The guard and shutdown tests collect what happens,
 * in order, in an array and compare it after moving the clock; the fatal-error test spies on the
 * shell's exit and message box instead. The fake timers must be in place before a test starts its
 * work, because its waits are built on setTimeout.
 */
import { createDatabase } from "@korvane/db";
import { createTestShell } from "@korvane/shell/testing";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createRecordingReporter } from "#shared/failures/recordingReporter.fixture.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { createBeforeQuitGuard } from "./beforeQuitGuard.ts";
import { gracefulShutdown } from "./gracefulShutdown.ts";
import { createUncaughtExceptionHandler } from "./uncaughtExceptions.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * The async variant also lets promise callbacks run between timers, so a chain of awaits goes on
 * while the clock moves.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

describe("the quit guard", () => {
  function guardQuit({ shutdownTakesMs = 0 } = {}) {
    const story: string[] = [];
    const updater = { isQuitting: false };
    // Doubles as the guard's own quit callback, so the final quit passes through the guard again
    // and lands in the story too. It may name guard before its declaration because it runs only
    // later.
    const requestQuit = () => {
      const event = { preventDefault: vi.fn() };
      guard(event);
      story.push(event.preventDefault.mock.calls.length > 0 ? "held" : "passed");
    };
    const guard = createBeforeQuitGuard({
      protect: (work) =>
        wait(1000)
          .then(() => story.push("saved"))
          .then(work),
      isUpdateQuit: () => updater.isQuitting,
      onUpdateShutdownTimeout: () => story.push("timed out"),
      async shutdown() {
        await wait(shutdownTakesMs);
        story.push("shut down");
        // Thrown after the story entry, so a "passed" that follows "shut down" also proves that a
        // rejected shutdown doesn't stop the quit.
        throw new Error("A failure doesn't keep the application alive");
      },
      quit: requestQuit,
    });
    return { guard, requestQuit, story, updater };
  }

  test("swallows a second quit while the drafts are saved, and quits once", async () => {
    const { guard, requestQuit, story } = guardQuit();
    requestQuit();
    requestQuit();
    expect(guard.isPending()).toBe(true);
    await pass(5000);
    expect(story).toEqual(["held", "held", "saved", "shut down", "passed"]);
    expect(guard.isPending()).toBe(false);
  });

  test("swallows a quit during the shutdown too, unless it is an update's", async () => {
    const { requestQuit, story, updater } = guardQuit({ shutdownTakesMs: 3000 });
    requestQuit();
    await pass(2000);
    requestQuit();
    updater.isQuitting = true;
    requestQuit();
    await pass(5000);
    // Saved at 1 s, the shutdown runs until 4 s. At 2 s the plain quit is held and the update's
    // passes; the last "passed" is the guard's own quit.
    expect(story).toEqual(["held", "saved", "held", "passed", "shut down", "passed"]);
  });

  test("lets an update overtake a waiting quit, and gives its shutdown 20 s", async () => {
    const { requestQuit, story, updater } = guardQuit({ shutdownTakesMs: 21_000 });
    requestQuit();
    updater.isQuitting = true;
    requestQuit();
    await pass(60_000);
    // The shutdown starts after the save at 1 s and would end at 22 s. The limit comes first, and
    // nothing cancels the wait, so "shut down" still arrives after the quit.
    expect(story).toEqual(["held", "held", "saved", "timed out", "passed", "shut down"]);
  });
});

describe("the shutdown", () => {
  function observe() {
    const stages: string[] = [];
    const [log, reporter] = [createRecordingLogger(), createRecordingReporter()];
    return { stages, log, reporter, onStage: (stage: string) => stages.push(stage), flushReports: () => wait(500) };
  }

  const services = {
    ipcRegistry: { dispose: () => {} },
    browsers: { closeAllBrowserRuntimes: async () => {} },
    agent: { shutdown: async () => {} },
    authRuntime: undefined,
    sqlite: undefined,
  };

  test("goes on after a failing stage and still closes the database", async () => {
    const observers = observe();
    const sqlite = createDatabase(":memory:");
    const browsers = { closeAllBrowserRuntimes: () => Promise.reject(new Error("stuck")) };
    // Not awaited, because flushReports needs the fake clock to move, and only the next line does
    // that.
    void gracefulShutdown({ ...services, browsers, sqlite }, observers);
    await pass(60_000);

    expect(sqlite.open).toBe(false);
    expect(observers.stages).toHaveLength(9);
    expect(observers.reporter.reports).toMatchObject([{ stage: "browser", code: "SHUTDOWN_CLEANUP_FAILED" }]);
  });

  test("ends at its deadline, and stages that come later aren't announced after the end", async () => {
    const observers = observe();
    void gracefulShutdown({ ...services, agent: { shutdown: () => wait(11_000) } }, observers);
    // The agent needs 11 s and is still stopping now, so this ending can only come from the
    // deadline. The later 5 s carry the clock past the agent's end, where a late stage would show.
    await pass(10_500);
    const ending = ["agent-shutdown", "error-report-flush", "shutdown-complete"];
    expect(observers.stages.slice(-3)).toEqual(ending);
    await pass(5000);
    expect(observers.stages.slice(-3)).toEqual(ending);
    expect(observers.reporter.reports).toMatchObject([{ stage: "deadline", code: "SHUTDOWN_TIMEOUT" }]);
  });
});

test("a fatal error whose report hangs ends the process after 2.5 s, without the box", async () => {
  const shell = createTestShell();
  const exit = vi.spyOn(shell.app, "exit").mockReturnValue(undefined as never);
  const box = vi.spyOn(shell.dialogs, "messageSync");
  createUncaughtExceptionHandler({
    shell,
    log: createRecordingLogger(),
    reporter: createRecordingReporter(),
    recordEarlyFailure: () => {},
    // Never settles, so the handler's finally block with the box isn't reached and only the 2500
    // ms timer can exit.
    deliverFatalReport: () => new Promise(() => {}),
  })(new TypeError("bug"));

  await pass(2499);
  expect(exit).not.toHaveBeenCalled();
  await pass(1);
  expect(exit.mock.calls).toEqual([[1]]);
  expect(box).not.toHaveBeenCalled();
});
