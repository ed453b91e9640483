import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { IpcRegistry } from "../main/app/IpcRegistry.ts";
import { startDevTestHarness } from "./startDevTestHarness.ts";

test("the runs wait for a sign-in and for each other, and one that breaks off is told of", async () => {
  vi.stubEnv("BROWSER_MODE_TEST", "1");
  vi.stubEnv("BROWSER_MODE_EVAL", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const results = [
    { name: "click", passed: true, durationMs: 12 },
    { name: "type", passed: false, durationMs: 7, error: "The browser closed" },
  ];
  const shell = createTestShell({
    helpers: {
      "korvane-e2e": (parent) => {
        parent.postMessage("ready");
        parent.postMessage({ type: "test:done", results });
      },
      "korvane-eval": () => void shell.test.exitHelper("korvane-eval", 1),
    },
  });
  const attachBrowserBridgeListener = vi.fn();
  const log = createRecordingLogger();
  const core = {
    shell,
    browserMode: { attachBrowserBridgeListener },
    ipcRegistry: new IpcRegistry(shell.channels),
    life: { isQuitting: false },
    log,
  };
  let signIn = (_context: InboxNotificationContext) => {};
  const session = {
    getNotificationContext: () => null,
    onNotificationContextChanged(listener: typeof signIn) {
      signIn = listener;
      return () => {};
    },
  };
  const done = startDevTestHarness(core, session);
  expect(attachBrowserBridgeListener).not.toHaveBeenCalled();
  signIn({ accountId: "a1", companyId: "c1", revision: 1 });
  await done;
  expect(attachBrowserBridgeListener).toHaveBeenCalledTimes(2);
  expect(log.lines.map(({ level, message }) => `${level} ${message}`)).toEqual([
    "info [E2E] waiting until somebody has signed in",
    "info [E2E] 1/2 passed\n  ✓ click (12ms)\n  ✗ type (7ms)\n    The browser closed",
    "error [Eval] the run ended with code 1 and without results",
  ]);
});
