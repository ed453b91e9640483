import { expect, test } from "vitest";
import { DIRECT, startBrowserRuntime } from "./browserRuntime.fixture.ts";

const LAUNCH = "launching progress progress running";

function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

test("a launch and a close pass their states once, however often they are asked for", async () => {
  const { manager, launcher, track, story, logged } = startBrowserRuntime();
  await manager.closeAll();
  await Promise.all([manager.openRuntime({ ...DIRECT, url: "https://a.test" }), manager.openRuntime(DIRECT)]);
  await manager.openRuntime({ kind: "store", storeId: "__direct__" });
  await manager.closeRuntime({ kind: "store", storeId: "another" });
  expect(story()).toBe(LAUNCH);
  await manager.closeRuntime(DIRECT);

  expect(story()).toBe(`${LAUNCH} closing closed`);
  expect(launcher.launchDirect.mock.calls).toMatchObject([
    [{ url: "https://a.test", companyId: "c1", companyName: "Acme" }, {}],
  ]);
  expect(track.mock.calls).toMatchObject([
    ["main", { event_name: "browser_normal_opened", properties: { trigger_source: "manual_click" } }],
  ]);
  expect(logged("runtime closed")).toMatchObject([{ closeSource: "user_request" }]);
});

test.each([
  [undefined, "process_exit"],
  ["last_window_closed", "native_window_closed"],
] as const)("a process that ends by itself (%s) is told as %s", async (cause, closeSource) => {
  const { manager, kernelProcess, story, logged } = startBrowserRuntime();
  await manager.openRuntime(DIRECT);
  kernelProcess.exit(cause);
  expect([story(), logged("runtime closed")]).toMatchObject([`${LAUNCH} closed`, [{ closeSource }]]);
});

test.each([
  ["KERNEL_NOT_READY", "kernelManager.ensureReady failed: broken", "checking-browser-kernel"],
  ["BROWSER_LAUNCH_FAILED", "contextRuntimeManager.launchDirect failed: broken", "launching-browser"],
])(
  "a launch that fails with %s leaves the runtime idle, even if its clean-up fails",
  async (errorCode, message, stage) => {
    const { manager, kernelManager, launcher, events, logged } = startBrowserRuntime();
    const step = errorCode === "KERNEL_NOT_READY" ? kernelManager.ensureReady : launcher.launchDirect;
    step.mockRejectedValueOnce(new Error("broken"));
    launcher.closeDirect.mockRejectedValueOnce(new Error("stuck"));
    await expect(manager.openRuntime(DIRECT)).rejects.toMatchObject({ errorCode, message });
    expect(events.at(-1)).toEqual({ type: "runtime:closed", target: DIRECT, errorCode, message });
    expect(logged("launch failed")).toMatchObject([{ errorCode, failureStage: stage, cleanupSucceeded: false }]);
    await manager.openRuntime(DIRECT);
    expect(events.at(-1)?.type).toBe("runtime:running");
  },
);

test("a close during the kernel check ends the launch without a process", async () => {
  const { manager, kernelManager, launcher, story, logged } = startBrowserRuntime();
  const { opened, open } = gate();
  kernelManager.ensureReady.mockReturnValueOnce(opened);
  const launch = manager.openRuntime(DIRECT);
  await manager.closeAll();
  open();
  await launch;
  expect([story(), launcher.launchDirect.mock.calls]).toEqual(["launching progress closed", []]);
  expect(logged("launch cancelled")).toMatchObject([{ failureStage: "checking-browser-kernel" }]);
});

test("an overtaken launch ends its own late process, and not that of the launch after it", async () => {
  const { manager, launcher, kernelProcess, story } = startBrowserRuntime();
  const { opened, open } = gate();
  launcher.launchDirect.mockImplementationOnce((_options, onClosed) =>
    opened.then(() => kernelProcess.start(onClosed)),
  );
  const overtaken = manager.openRuntime(DIRECT);
  await expect.poll(() => launcher.launchDirect.mock.lastCall).toBeDefined();
  await manager.closeRuntime(DIRECT);
  const next = manager.openRuntime(DIRECT);
  open();
  await Promise.all([overtaken, next]);
  expect([launcher.closeDirect.mock.calls.length, kernelProcess.isRunning()]).toEqual([2, true]);
  kernelProcess.exit();
  expect(story()).toBe(`launching progress progress closed ${LAUNCH} closed`);
});

test("a browser that won't end fails closeAll and stays closing; launches are refused while any block is held", async () => {
  const { manager, launcher, kernelProcess, story } = startBrowserRuntime();
  await manager.openRuntime(DIRECT);
  launcher.closeDirect.mockRejectedValueOnce(new Error("stuck"));
  await expect(manager.closeAll()).rejects.toThrow("Could not confirm that all browser profiles stopped");
  expect(launcher.forgetDownloads).toHaveBeenCalledOnce();
  await manager.openRuntime(DIRECT);
  expect(story()).toBe(`${LAUNCH} closing`);
  kernelProcess.exit();

  const [first, second] = [manager.blockLaunches(), manager.blockLaunches()];
  first();
  first();
  await expect(manager.openRuntime(DIRECT)).rejects.toThrow("Browser runtimes are being closed");
  second();
  await manager.openRuntime(DIRECT);
  expect(story()).toBe(`${LAUNCH} closing closed ${LAUNCH}`);
});

test("the agent opens and closes the browser; every port hears of its end, and a failed close answers twice", async () => {
  const { launcher, kernelProcess, connect } = startBrowserRuntime();
  const [agent, other] = [connect(), connect()];
  expect(await agent.ask("runtime:open", DIRECT, null)).toBeNull();
  launcher.closeDirect.mockRejectedValueOnce(new Error("stuck"));
  const close = agent.send("runtime:close");
  await expect.poll(() => agent.answersTo(close)).toMatchObject([{ ok: true }, { error: { message: "stuck" } }]);
  kernelProcess.exit();
  const event = { type: "event", name: "runtime-closed", data: { target: DIRECT } };
  await expect.poll(() => [agent.heard.at(-1), other.heard.at(-1)]).toEqual([event, event]);
});

test("requests that can't be served say why", async () => {
  const { kernelManager, connect } = startBrowserRuntime();
  const { ask } = connect();
  await expect(ask("browser_tabs", {}, null)).rejects.toThrow(
    "TOOL_RUNTIME_ERROR: tool 'browser_tabs' requires a target",
  );
  await expect(ask("browser_tabs", {}, { kind: "store", storeId: "s" })).rejects.toThrow("No store is played here");
  await expect(ask("runtime:open", { ...DIRECT, url: "file:///etc" })).rejects.toThrow("TOOL_PARAM_INVALID");
  kernelManager.ensureReady.mockRejectedValueOnce(new Error("offline"));
  await expect(ask("browser_tabs")).rejects.toThrow("TOOL_RUNTIME_ERROR: kernelManager.ensureReady failed: offline");
  await expect(ask("browser_tabs")).rejects.toThrow("TOOL_RUNTIME_ERROR: The browser did not start");
  await expect(ask("browser_tabs")).rejects.toThrow("CDP_UNAVAILABLE");
});
