import { randomUUID } from "node:crypto";
import {
  type AppContext,
  checked,
  HttpListenerMessage,
  oneOf,
  ReadyMessage,
  type SupervisorAction,
  SupervisorEventMessage,
  SupervisorResultMessage,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import type * as z from "zod";
import { Mailbox } from "./Mailbox.ts";
import { TestWindow } from "./TestWindow.ts";

export const TEST_CONTEXT: AppContext = { accountId: "account-1", companyId: "company-1" };

const FromAgent = oneOf([ReadyMessage, HttpListenerMessage, SupervisorEventMessage, SupervisorResultMessage]);

/** The main process's end of the line; a forked helper is one. */
export interface LineToAgent {
  postMessage(data: unknown, port?: Port): void;
  on(event: "message", listener: (data: unknown) => void): void;
}

/** Plays the main process, and checks every message of the agent. */
export class AgentDriver {
  readonly messages = new Mailbox<z.infer<typeof FromAgent>>();

  constructor(
    readonly line: LineToAgent,
    private readonly createChannel: () => [Port, Port],
  ) {
    line.on("message", (data) => this.messages.add(checked(FromAgent, data)));
  }

  /** Resolves with the listener's address. */
  async whenReady(): Promise<string> {
    await this.messages.find((message) => "type" in message && message.type === "ready");
    return this.messages.find((message) => "port" in message && `http://${message.host}:${message.port}`);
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
}
