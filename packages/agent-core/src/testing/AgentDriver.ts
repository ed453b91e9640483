import { randomUUID } from "node:crypto";
import type { z } from "@korvane/protocol";
import {
  type AppContext,
  BrowserBridgeConnect,
  checked,
  type EnsureFreshSessionInput,
  HttpListenerMessage,
  McpOAuthOpenMessage,
  oneOf,
  ReadyMessage,
  type SupervisorAction,
  SupervisorEventMessage,
  SupervisorPluginEventMessage,
  SupervisorRequestMessage,
  SupervisorResultMessage,
} from "@korvane/protocol";
import { AgentTelemetryMessage } from "@korvane/protocol/telemetry";
import type { Port } from "@korvane/shell/helper";
import { Mailbox } from "./Mailbox.ts";
import { type OrderedFault, orderAgentFault } from "./orderAgentFault.ts";
import { TestWindow } from "./TestWindow.ts";

export const TEST_CONTEXT: AppContext = { accountId: "account-1", companyId: "company-1" };

const FromAgent = oneOf([
  BrowserBridgeConnect,
  ReadyMessage,
  HttpListenerMessage,
  McpOAuthOpenMessage,
  SupervisorEventMessage,
  SupervisorPluginEventMessage,
  SupervisorRequestMessage,
  SupervisorResultMessage,
  AgentTelemetryMessage,
]);

/** The main process's end of the line; a forked helper is one. */
export interface LineToAgent {
  postMessage(data: unknown, port?: Port): void;
  on(event: "message", listener: (data: unknown) => void): void;
}

/** Plays the main process, and checks every message of the agent. */
export class AgentDriver {
  readonly messages = new Mailbox<z.infer<typeof FromAgent>>();
  /** Answers the agent's question for a fresh token. */
  giveToken: (params: EnsureFreshSessionInput | undefined) => string | null = () => null;
  /** Gets the main process's end of each port to the browser tools. Without it the agent is refused one. */
  serveBrowser: ((port: Port) => void) | undefined;

  constructor(
    readonly line: LineToAgent,
    private readonly createChannel: () => [Port, Port],
  ) {
    line.on("message", (data) => {
      const message = checked(FromAgent, data);
      this.messages.add(message);
      if ("type" in message && message.type === "browser-mode:bridge:connect") this.#answerBrowserConnect();
      if (!("event" in message) || message.event !== "supervisor.request") return;
      const { payload } = message;
      const accessToken = payload.action === "ensureFreshSession" ? this.giveToken(payload.params) : null;
      const result = { status: accessToken ? "authenticated" : "anonymous", accessToken };
      line.postMessage({ event: "supervisor.result", payload: { requestId: payload.requestId, ok: true, result } });
    });
  }

  /** The properties of the next analytics event of this name. */
  tracked(name: string): Promise<Record<string, unknown>> {
    return this.messages.next(
      (message) => "event_name" in message && message.event_name === name && message.properties,
    );
  }

  /** Resolves with the listener's address. */
  async whenReady(): Promise<string> {
    await this.messages.find((message) => "type" in message && message.type === "ready");
    return this.messages.find((message) => "port" in message && `http://${message.host}:${message.port}`);
  }

  /** For an agent that was started with `faults` and this `bearerToken`. */
  async orderFault(fault: OrderedFault, bearerToken = "secret"): Promise<void> {
    await orderAgentFault({ baseUrl: await this.whenReady(), bearerToken }, fault);
  }

  async ask(action: SupervisorAction, params?: object) {
    const requestId = randomUUID();
    this.line.postMessage({ event: "supervisor.request", payload: { action, requestId, ...(params && { params }) } });
    const answer = await this.messages.next(
      (message) =>
        "event" in message &&
        message.event === "supervisor.result" &&
        message.payload.requestId === requestId &&
        message.payload,
    );
    return answer.ok ? answer.result : answer.error;
  }

  openPort(windowId = 1, context = TEST_CONTEXT, contextLifecycleGeneration = 1): TestWindow {
    const [pageEnd, agentEnd] = this.createChannel();
    this.line.postMessage({ type: "renderer:port", windowId, context, contextLifecycleGeneration }, agentEnd);
    return new TestWindow(pageEnd);
  }

  /** Waits for the start, loads the context and opens a window on it. */
  async signIn(context = TEST_CONTEXT): Promise<TestWindow> {
    await this.whenReady();
    await this.ask("switchContext", context);
    return this.openPort(1, context);
  }

  #answerBrowserConnect(): void {
    const type = "browser-mode:bridge:port";
    if (this.serveBrowser) {
      const [agentEnd, ownEnd] = this.createChannel();
      this.serveBrowser(ownEnd);
      this.line.postMessage({ type, ok: true }, agentEnd);
    } else this.line.postMessage({ type, ok: false, error: { code: "BRIDGE_NOT_READY", message: "No browser here" } });
  }
}
