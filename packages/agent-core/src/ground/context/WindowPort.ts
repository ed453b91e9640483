/*
 * Wraps a window's message port. Incoming messages go to the receiver given to listen; outgoing
 * ones are checked first, and both directions are appended to a recording when a folder is set. A
 * message for several ports is checked once, and the marked result is then posted to each.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import {
  type AgentControlResponse,
  type AgentPortMessage,
  CheckError,
  ControlResultMessage,
  checkAgentPortMessage,
  checked,
  type RendererPortMessage,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import type { Surroundings } from "../surroundings/Surroundings.ts";

/** Of control requests. A recording is passed around like a log. */
const SECRET_FIELDS = new Set(["botToken", "appSecret", "clientSecret", "staticBindings"]);

/**
 * Exists for the type checker only. The symbol isn't exported, so other modules can't name the
 * mark and get it from checkOutgoing.
 */
declare const passedItsCheck: unique symbol;
export type Checked<Message> = Message & { [passedItsCheck]: true };

/** For a message that goes to several ports, so that it is checked once. */
export function checkOutgoing<Message extends AgentPortMessage>(message: Message): Checked<Message> {
  const result = checkAgentPortMessage(message);
  if (!result.ok) throw new CheckError(result.issues);
  return message as Checked<Message>;
}

/** A window's private port. Only records that pass their check leave through it. */
export class WindowPort {
  readonly windowId: number;
  readonly generation: number;

  constructor(
    window: RendererPortMessage,
    private readonly port: Port,
    private readonly surroundings: Surroundings,
  ) {
    this.windowId = window.windowId;
    this.generation = window.contextLifecycleGeneration;
  }

  listen(receive: (message: unknown) => void, onClosed: () => void): void {
    this.port.on("close", onClosed);
    this.port.on("message", (message) => {
      // Dropped, not queued: the message is neither recorded nor delivered later.
      if (this.surroundings.faults.isHanging) return;
      this.#record("in", message);
      receive(message);
    });
    // Comes last, so that both handlers are in place before messages flow.
    this.port.start();
  }

  post(message: AgentPortMessage): void {
    this.postChecked(checkOutgoing(message));
  }

  postChecked(message: Checked<AgentPortMessage>): void {
    this.#send(message);
  }

  answerControl(payload: AgentControlResponse): void {
    this.#send(checked(ControlResultMessage, { event: "control.result", payload }));
  }

  close(): void {
    this.port.close();
  }

  #send(message: unknown): void {
    // Recorded before it is posted, so the recording holds a message even if posting throws.
    this.#record("out", message);
    this.port.postMessage(message);
  }

  #record(dir: "in" | "out", message: unknown): void {
    const { settings, now } = this.surroundings;
    if (!settings.recordFolder) return;
    mkdirSync(settings.recordFolder, { recursive: true });
    // The replacer sees nested keys too, so { params: { botToken: "x" } } is written with
    // "[secret]". The message itself stays unchanged.
    const line = JSON.stringify({ t: now(), port: this.windowId, dir, message }, (key, value) =>
      SECRET_FIELDS.has(key) ? "[secret]" : value,
    );
    appendFileSync(join(settings.recordFolder, `port-${this.windowId}.jsonl`), `${line}\n`, { mode: 0o600 });
  }
}
