import {
  BROWSER_TOOLS,
  BrowserBridgeConnect,
  type BrowserBridgeEvent,
  type BrowserBridgeFailure,
  type BrowserBridgeMessage,
  type BrowserBridgePortAnswer,
  type BrowserResult,
  BrowserToolCancel,
  BrowserToolRequest,
  browserCalls,
  check,
  checked,
  isPlainObject,
  LEAVE_FIELDS,
  LIST_STORES,
  runtimeStoreKey,
  targetFromStoreId,
} from "@korvane/protocol";
import type { HelperProcess, Port } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import type { BrowserModeManager } from "../BrowserModeManager.ts";
import { runBrowserTool } from "./runBrowserTool.ts";
import { browsableUrl } from "./WebPageRule.ts";

/** Serves the agent's ports to the browser tools. Requests run side by side, and are answered as they end. */
export class BrowserBridge {
  /** For each attached port, the requests that can still be cancelled. */
  private readonly inFlightByPort = new Map<Port, Map<string, AbortController>>();
  /** By runtime store key, the port whose agent shows its overlay there. */
  private readonly busyBy = new Map<string, Port>();

  constructor(
    private readonly manager: BrowserModeManager,
    private readonly createChannel: () => [Port, Port],
    private readonly listStores: () => Promise<BrowserResult<typeof LIST_STORES>>,
  ) {
    manager.eventListeners.add((event) => {
      if (event.type === "runtime:launching") this.pushEvent("runtime-launching", { target: event.target });
    });
    manager.onDidCloseRuntime((target) => this.pushEvent("runtime-closed", { target }));
  }

  attachBrowserBridgeListener(helper: HelperProcess): void {
    helper.on("message", (message) => {
      // Every message of the agent passes here, so the others are spared a check that fails.
      if (message?.type === BrowserBridgeConnect.shape.type.value) this.handleBridgeConnect(helper);
    });
  }

  private handleBridgeConnect(helper: HelperProcess): void {
    const [agentEnd, port] = this.createChannel();
    helper.postMessage({ type: "browser-mode:bridge:port", ok: true } satisfies BrowserBridgePortAnswer, agentEnd);
    this.inFlightByPort.set(port, new Map());
    port.on("close", () => this.detachAgentPort(port));
    port.on("message", (message) => void this.handleRpc(port, message));
    port.start();
  }

  private detachAgentPort(port: Port): void {
    for (const controller of this.inFlightByPort.get(port)?.values() ?? []) controller.abort();
    this.inFlightByPort.delete(port);
    for (const [key, owner] of this.busyBy) {
      if (owner !== port) continue;
      this.busyBy.delete(key);
      this.manager.setTargetIdle(targetFromStoreId(key));
    }
  }

  private pushEvent(name: BrowserBridgeEvent["name"], data: BrowserBridgeEvent["data"]): void {
    for (const port of this.inFlightByPort.keys()) post(port, { type: "event", name, data });
  }

  private async handleRpc(port: Port, message: unknown): Promise<void> {
    if (!isPlainObject(message) || typeof message.requestId !== "string") return;
    const { requestId } = message;
    if ("type" in message) {
      if (check(BrowserToolCancel, message).ok) this.inFlightByPort.get(port)?.get(requestId)?.abort();
      return;
    }
    try {
      await this.serve(port, checked(BrowserToolRequest, message));
    } catch (error) {
      post(port, { requestId, ok: false, error: failureOf(error) });
    }
  }

  private async serve(port: Port, { requestId, target, tool, params }: BrowserToolRequest): Promise<void> {
    if (tool === BROWSER_TOOLS.RUNTIME_OPEN) {
      const opened = checked(browserCalls[tool].params, params);
      if (opened.kind === "direct" && opened.url) browsableUrl(opened.url);
      await this.manager.openRuntime(opened, "agent_auto_open");
      return post(port, { requestId, ok: true, result: null });
    }
    if (tool === LIST_STORES) {
      return post(port, { requestId, ok: true, result: await this.listStores() });
    }
    if (!target) throw new Error(`tool '${tool}' requires a target`);
    if (tool === LEAVE_FIELDS) {
      const { pageIds } = checked(browserCalls[tool].params, params);
      await (await this.manager.getCdpBrowser(target))?.leaveFields(pageIds);
      return post(port, { requestId, ok: true, result: null });
    }
    if (tool === BROWSER_TOOLS.RUNTIME_CLOSE) {
      // The agent doesn't wait for the end. Should it fail, a second answer says so.
      post(port, { requestId, ok: true, result: null });
      return this.manager.closeRuntime(target, "agent_request");
    }

    const inFlight = this.inFlightByPort.get(port);
    const controller = new AbortController();
    const { signal } = controller;
    const startedAt = performance.now();
    inFlight?.set(requestId, controller);
    if (tool === BROWSER_TOOLS.SHOW_OVERLAY) this.busyBy.set(runtimeStoreKey(target), port);
    if (tool === BROWSER_TOOLS.HIDE_OVERLAY) this.busyBy.delete(runtimeStoreKey(target));
    try {
      const result = await runBrowserTool(this.manager, { target, tool, params, signal });
      this.manager.usage.reportAiActionTriggered(target, tool, Math.round(performance.now() - startedAt));
      if (!signal.aborted) post(port, { requestId, ok: true, ...(result !== undefined && { result }) });
    } catch (error) {
      if (!signal.aborted) throw error;
    } finally {
      if (inFlight?.get(requestId) === controller) inFlight.delete(requestId);
    }
  }
}

function failureOf(error: unknown): BrowserBridgeFailure {
  const code = error instanceof Error && "code" in error ? error.code : undefined;
  return { code: String(code ?? "TOOL_RUNTIME_ERROR"), message: errorMessage(error) };
}

function post(port: Port, message: BrowserBridgeMessage): void {
  try {
    port.postMessage(message);
  } catch {
    // The agent has gone, which the port's "close" deals with.
  }
}
