import type { BridgeShell } from "../api/bridge.ts";
import { Emitter } from "../Emitter.ts";
import { decode, encode } from "./codec.ts";
import { readFrame, writeFrame } from "./frames.ts";
import { PortRouter } from "./PortRouter.ts";

type Listener = Parameters<BridgeShell["listen"]>[1];

/** A document's side of the line to the main process. Its three public functions may be handed on without it. */
export class BridgeConnection {
  readonly #ports: PortRouter;
  readonly #listeners = new Emitter<{ [channel: string]: Parameters<Listener> }>();
  readonly #waiting = new Map<number, { resolve(result: unknown): void; reject(error: unknown): void }>();
  #lastRequestId = 0;

  constructor(private readonly deliver: (line: string) => void) {
    this.#ports = new PortRouter(deliver);
  }

  readonly request: BridgeShell["request"] = (channel, ...args) =>
    new Promise((resolve, reject) => {
      const text = encode([channel, ...args]);
      const id = ++this.#lastRequestId;
      this.#waiting.set(id, { resolve, reject });
      this.deliver(writeFrame("request", id, text));
    });

  readonly send: BridgeShell["send"] = (channel, ...args) => this.#ports.sendMessage(encode([channel, ...args]));

  readonly listen: BridgeShell["listen"] = (channel, listener) => {
    // A function of its own, so that stopping twice can't remove another subscription of the same listener.
    const subscription: Listener = (...args) => listener(...args);
    this.#listeners.on(channel, subscription);
    return () => this.#listeners.off(channel, subscription);
  };

  /** Takes one whole text from the main process's `PageConnection`. */
  receive(line: string): void {
    const frame = readFrame(line);
    if (frame.kind === "message") {
      const [channel, payload] = decode(frame.text) as [string, unknown];
      const port = this.#ports.portOf(frame);
      if (port) this.#listeners.emit(channel, payload, port);
      else this.#listeners.emit(channel, payload);
    } else if (frame.kind === "result" || frame.kind === "failure") {
      this.#waiting.get(frame.id)?.[frame.kind === "result" ? "resolve" : "reject"](decode(frame.text));
      this.#waiting.delete(frame.id);
    } else {
      this.#ports.route(frame);
    }
  }
}
