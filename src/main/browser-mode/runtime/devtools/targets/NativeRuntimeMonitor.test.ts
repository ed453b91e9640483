/*
 * Runs the monitor against a scripted browser and a fake clock, and checks which callbacks it
 * makes and in what order. The callbacks write into one list, told, where a page appears by its
 * target id and the two closing events by fixed words. Tests send target events through the
 * socket, move the clock past the grace period of 500 ms and compare the whole list, so an
 * unexpected call fails them as well as a lacking one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { connectToScriptedBrowser, refuse, type ScriptedAnswers } from "../testing/scriptedBrowser.fixture.ts";
import { NativeRuntimeMonitor, type NativeRuntimeMonitorOptions } from "./NativeRuntimeMonitor.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const page = (targetId: string, url = "https://shop.test/") => ({ targetId, type: "page", url });

/**
 * By default the browser knows window 1 for a page but refuses its bounds, which the monitor takes
 * as a closed window. Answers and options given by a test replace these defaults.
 */
async function startMonitor(answers: ScriptedAnswers = {}, options: NativeRuntimeMonitorOptions = {}) {
  const { connection, socket } = connectToScriptedBrowser({
    "Browser.getWindowForTarget": () => ({ windowId: 1 }),
    "Browser.getWindowBounds": refuse("Browser window not found"),
    "Target.closeTarget": () => ({}),
    ...answers,
  });
  const told: string[] = [];
  const monitor = new NativeRuntimeMonitor(connection, {
    shouldSuppressStartupPage: ({ url }) => url === "welcome",
    onPageAvailable: ({ targetId }) => told.push(targetId),
    onLastPageClosing: () => told.push("last page"),
    onLastBrowserWindowClosed: () => told.push("last window"),
    ...options,
  });
  const started = monitor.start();
  // Advancing by 0 ms lets pending promises settle while the clock stands still.
  await vi.advanceTimersByTimeAsync(0);
  async function show(targetInfo: object) {
    socket.event("Target.targetInfoChanged", { targetInfo });
    await vi.advanceTimersByTimeAsync(0);
  }
  const destroy = (targetId: string) => socket.event("Target.targetDestroyed", { targetId });
  return { monitor, started, socket, told, show, destroy };
}

test("a window without pages is looked at until it is gone", async () => {
  const { socket, told, show } = await startMonitor({ "Browser.getWindowBounds": () => ({}) });
  await show(page("a"));
  // The same target now shows a devtools address, which doesn't count as a user's page, so the
  // last page is gone without being destroyed.
  await show(page("a", "devtools://devtools/"));
  await vi.advanceTimersByTimeAsync(1500);
  // The window still answers, so each look plans the next: at 500, 1000 and 1500 ms.
  expect(socket.paramsOf("Browser.getWindowBounds")).toHaveLength(3);
  expect(told).toEqual(["a", "last page"]);
  socket.answers["Browser.getWindowBounds"] = refuse("Browser window not found");
  await vi.advanceTimersByTimeAsync(5000);
  expect(told).toEqual(["a", "last page", "last window"]);
});

test("a page is told again when it loads anew, and not when it closes", async () => {
  const { told, show } = await startMonitor();
  const loaded = { ...page("a"), title: "shop.test", attached: true };
  await show(loaded);
  await show(loaded);
  // Only attached differs at the same address, so this is remembered but not passed on, even with
  // a new title.
  await show({ ...loaded, title: "Sign in", attached: false });
  expect(told).toEqual(["a", "a"]);
});

test("a page that comes within the grace period keeps the browser, and its loss is told again", async () => {
  const { told, show, destroy } = await startMonitor();
  await show(page("a"));
  destroy("a");
  // One millisecond before the look at the windows is due, page b cancels it. After b is
  // destroyed, the full 500 ms run again.
  await vi.advanceTimersByTimeAsync(499);
  await show(page("b"));
  await vi.advanceTimersByTimeAsync(5000);
  destroy("b");
  await vi.advanceTimersByTimeAsync(500);
  expect(told).toEqual(["a", "last page", "b", "last page", "last window"]);
});

// The refused window lookup leaves no window id, and without one no look is ever scheduled.
test("without a known window no closure is reported", async () => {
  const { told, show, destroy } = await startMonitor({ "Browser.getWindowForTarget": refuse("No window") });
  await show(page("a"));
  destroy("a");
  await vi.advanceTimersByTimeAsync(5000);
  expect(told).toEqual(["a", "last page"]);
});

test("a welcome page is closed once and never counts, unless the user has left it", async () => {
  const { socket, told, show, destroy } = await startMonitor({
    "Target.getTargetInfo": ({ targetId }) => ({ targetInfo: targetId === "a" ? page("a", "welcome") : page("b") }),
  });
  // The second report of a arrives while its closing is under way and is dropped. Asked again, the
  // browser gives b an ordinary address, so b stays open.
  await Promise.all([show(page("a", "welcome")), show(page("a", "welcome")), show(page("b", "welcome"))]);
  destroy("a");
  expect(socket.paramsOf("Target.closeTarget")).toEqual([{ targetId: "a" }]);
  expect(told).toEqual([]);
});

test("a page that closes right behind the first list isn't brought back by it", async () => {
  // The list never answers by itself, so the test can deliver it and the destroy event back to
  // back. The event is then handled before the list, which must leave out a.
  const { socket, started, told, destroy } = await startMonitor({ "Target.getTargets": () => new Promise(() => {}) });
  socket.deliver({ id: socket.sent.at(-1)?.id, result: { targetInfos: [page("a"), page("b")] } });
  destroy("a");
  await started;
  destroy("b");
  expect(told).toEqual(["b", "last page"]);
});

test("a failing callback is reported by name, and a stopped monitor says nothing more", async () => {
  const onCallbackError = vi.fn();
  const onPageAvailable = () => Promise.reject(new Error("No hooks"));
  const { monitor, told, show, destroy } = await startMonitor({}, { onPageAvailable, onCallbackError });
  await show(page("a"));
  destroy("a");
  monitor.stop();
  await vi.advanceTimersByTimeAsync(5000);
  await show(page("b"));
  // Page a is lacking because the failing callback replaced the one that records ids. Stopping
  // cancels the pending look and the listeners, so neither the last window nor b follows.
  expect(told).toEqual(["last page"]);
  expect(onCallbackError.mock.calls).toEqual([[new Error("No hooks"), "onPageAvailable"]]);
});
