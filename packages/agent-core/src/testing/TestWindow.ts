import { randomUUID } from "node:crypto";
import {
  type AgentPortMessage,
  CheckError,
  type ControlActionOf,
  type ControlParams,
  type ControlResource,
  type ControlResponse,
  ControlResultMessage,
  checkAgentPortMessage,
  checked,
  isPlainObject,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { Mailbox } from "./Mailbox.ts";

/** Plays a page on its port, and checks every message of the agent. */
export class TestWindow {
  readonly messages = new Mailbox<AgentPortMessage>();
  readonly closed: Promise<void>;
  readonly #results = new Mailbox<ControlResultMessage["payload"]>();

  constructor(readonly port: Port) {
    this.closed = new Promise((resolve) => port.on("close", resolve));
    port.on("message", (data: unknown) => {
      if (isPlainObject(data) && data.event === "control.result") {
        this.#results.add(checked(ControlResultMessage, data).payload);
        return;
      }
      const message = checkAgentPortMessage(data);
      if (!message.ok) throw new CheckError(message.issues);
      this.messages.add(message.value);
    });
  }

  async control<Resource extends ControlResource, Action extends ControlActionOf<Resource>>(
    resource: Resource,
    action: Action,
    params: ControlParams<Resource, Action>,
  ): Promise<ControlResponse<Resource, Action>> {
    const requestId = randomUUID();
    this.port.postMessage({ event: "control.request", payload: { requestId, resource, action, params } });
    const result = await this.#results.next((result) => result.requestId === requestId && result);
    return result as ControlResponse<Resource, Action>;
  }
}
