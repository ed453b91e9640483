/*
 * Tests what the in-memory shell adds for its users: page hangs on a held clock, raw requests,
 * helpers given as functions, an exit that throws and recording platform objects. Each test
 * creates its own shell, so no handlers or recordings carry over.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { BridgeScript } from "../bridge.ts";
import { createTestShell, TestShellExit } from "./index.ts";

/**
 * The bridge is found by its file name, `main.js`; the folder need not exist.
 */
const windowOptions = { page: "index.html", bridge: "/dist/bridge/main.js", width: 800, height: 600 };
const bridge: BridgeScript = (shell) =>
  shell.expose("api", { ask: shell.request, onNews: (listener: () => void) => shell.listen("news", listener) });

// Runs after a failed test too, so the next one does not inherit a held clock.
afterEach(() => void vi.useRealTimers());

test("messages flow while the test holds the clock, and a hang lasts as long as that clock says", async () => {
  vi.useFakeTimers();
  const shell = createTestShell({ bridges: { "main.js": bridge } });
  shell.channels.handle("double", (_sender, value: number) => value * 2);
  const window = shell.windows.create(windowOptions);
  const page = shell.test.page();
  // Answered without advancing the clock, so delivery does not depend on the timers that are held.
  expect(await page.call("api.ask", "double", 21)).toBe(42);

  // Subscribes before the hang, so that the message sent during it has a listener.
  await page.heard("api.onNews");
  await page.hang(5_000);
  window.send("news", "late");
  expect(await page.heard("api.onNews")).toEqual([]);
  // Exactly the length of the hang: the message was held back, not lost.
  vi.advanceTimersByTime(5_000);
  expect(await page.heard("api.onNews")).toEqual(["late"]);
});

test("a raw request passes the bridge by and may claim any sender", async () => {
  const shell = createTestShell();
  shell.channels.handle("who", ({ isMainFrame, url }) => ({ isMainFrame, url }));
  shell.windows.create({ ...windowOptions, query: { panel: "1" } });
  // Only `isMainFrame` is replaced; the address stays the page's own, including its query.
  expect(await shell.test.page().raw("who", [], { isMainFrame: false })).toEqual({
    isMainFrame: false,
    url: "https://app.invalid/index.html?panel=1",
  });
});

test("a helper that throws exits with 1, after what it had already said", async () => {
  const shell = createTestShell({
    helpers: {
      agent(parent) {
        parent.postMessage("last words");
        throw new Error("no database");
      },
    },
  });
  const helper = shell.processes.fork("agent.js", { serviceName: "agent", env: {}, output: "pipe" });
  const events: unknown[] = [];
  helper.on("message", (data) => events.push(data));
  helper.on("exit", (code) => events.push(code));
  // The message was posted before the throw and has to arrive before the exit code.
  await expect.poll(() => events).toEqual(["last words", 1]);
  expect(String(helper.stderr?.read())).toContain("no database");
});

test("exit stops its caller and leaves the code", () => {
  const shell = createTestShell();
  expect(() => shell.app.exit(3)).toThrow(TestShellExit);
  // The code is kept although the call threw.
  expect(shell.exitCode()).toBe(3);
});

test("the objects of other platforms exist only there, and record", async () => {
  const { macOnly, windowsOnly, test: control } = createTestShell({ platform: "darwin" });
  macOnly?.setBadge(2);
  expect(windowsOnly).toBeNull();
  expect(await control.recorded()).toEqual([{ kind: "badge", data: { call: "setBadge", count: 2 } }]);
});
