import type { BrowserBridgeMessage, RuntimeTarget } from "@korvane/protocol";
import type { HelperProcess, Port } from "@korvane/shell";
import { createTestShell } from "@korvane/shell/testing";
import { vi } from "vitest";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import { BrowserBridge } from "./agent-tools/BrowserBridge.ts";
import { BrowserModeManager } from "./BrowserModeManager.ts";
import type { NativeLayer } from "./createNativeLayer.ts";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";
import type { NativeCloseCause, OnRuntimeClosed } from "./launcher/NativeRuntime.ts";

export const DIRECT = { kind: "direct" } as const;
export const BROWSER_SERVER_PORT = 1234;

/** Manager and bridge over a played launcher, whose one process shows the given browser. */
export function startBrowserRuntime(browser: NativeCdpBrowser | null = null) {
  const { launcher, kernelProcess } = playLauncher(browser);
  const kernelManager = {
    ensureReady: vi.fn(async () => {}),
    setEventCallback() {},
    async prepareOnAppStart() {},
    getInfo: vi.fn(),
    clearKernel: vi.fn(),
  };
  const spies = { logBrowserMode: vi.fn(), pushAgentMode: vi.fn(), track: vi.fn(), refreshRouting: vi.fn() };
  const manager = new BrowserModeManager({
    ...spies,
    createNativeLayer: async () => ({ kernelManager, launcher }),
    createStoreRuntimes: () => Promise.reject(new Error("No store is played here")),
    fetchCompanyName: async () => "Acme",
    getBrowserServerPort: () => BROWSER_SERVER_PORT,
    getAppContext: () => ({ accountId: "a1", companyId: "c1" }),
    now: Date.now,
    newId: () => crypto.randomUUID(),
  });
  const events: BrowserModeEvent[] = [];
  manager.setWindow({ isDestroyed: () => false, send: (_channel, event: BrowserModeEvent) => events.push(event) });
  manager.setTelemetry(spies);
  const { processes } = createTestShell();
  const bridge = new BrowserBridge(
    manager,
    () => processes.createChannel(),
    async () => ({ stores: [] }),
  );
  return {
    ...spies,
    manager,
    kernelManager,
    launcher,
    kernelProcess,
    events,
    story: () => events.map(({ type }) => type.replace("runtime:", "")).join(" "),
    logged: (message: string) =>
      spies.logBrowserMode.mock.calls.filter(([, line]) => line.endsWith(message)).map(([, , details]) => details),
    connect: () => connectTo(bridge),
  };
}

function playLauncher(browser: NativeCdpBrowser | null) {
  let onClosed: OnRuntimeClosed | undefined;
  const kernelProcess = {
    isRunning: () => onClosed !== undefined,
    start(listener: OnRuntimeClosed) {
      onClosed ??= listener;
    },
    exit(cause?: NativeCloseCause) {
      const listener = onClosed;
      onClosed = undefined;
      listener?.(cause);
    },
  };
  const launcher = {
    launchDirect: vi.fn(async (_options: object, listener: OnRuntimeClosed) => kernelProcess.start(listener)),
    closeDirect: vi.fn(async () => kernelProcess.exit()),
    getCdpBrowser: vi.fn(async () => (onClosed ? browser : null)),
    activateSession: vi.fn(),
    markDownloadFromAgentAction: vi.fn(),
    closeAllStores: vi.fn(async () => {}),
    forgetDownloads: vi.fn(),
    getDownloads: () => [],
    getDownloadDir: () => "/downloads",
    getActiveSessionId: () => "s1",
  };
  return { launcher: launcher as typeof launcher & NativeLayer["launcher"], kernelProcess };
}

/** Plays the agent: asks for a port, and keeps all that comes over it. */
function connectTo(bridge: BrowserBridge) {
  const helper = { on: vi.fn(), postMessage: vi.fn() };
  bridge.attachBrowserBridgeListener(helper as typeof helper & HelperProcess);
  helper.on.mock.lastCall?.[1]({ type: "browser-mode:bridge:connect" });
  const port: Port = helper.postMessage.mock.lastCall?.[1];
  const heard: BrowserBridgeMessage[] = [];
  port.on("message", (message) => heard.push(message));

  function send(tool: string, params?: unknown, target: RuntimeTarget | null = DIRECT): string {
    const requestId = crypto.randomUUID();
    port.postMessage({ requestId, target, tool, params });
    return requestId;
  }
  const answersTo = (id: string) =>
    heard.flatMap((message) => ("ok" in message && message.requestId === id ? message : []));
  /** The result, or a rejection that reads "CODE: message". */
  async function ask(...request: Parameters<typeof send>): Promise<unknown> {
    const requestId = send(...request);
    const answer = await vi.waitUntil(() => answersTo(requestId)[0], { timeout: 30_000, interval: 5 });
    if (!answer.ok) throw new Error(`${answer.error.code}: ${answer.error.message}`);
    return answer.result;
  }
  return { port, heard, send, ask, answersTo };
}
