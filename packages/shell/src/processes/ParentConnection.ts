/*
 * Emits what the main process sends as "message" events, hands other frames to the port router,
 * and posts messages back over the same line. Listening begins with the first `on` or `start`,
 * whichever comes first, and a flag keeps it from beginning twice.
 */
import type { ParentEvents, ParentPort } from "../api/parentPort.ts";
import { Emitter } from "../Emitter.ts";
import { decode, encode } from "../messaging/codec.ts";
import { readFrame } from "../messaging/frames.ts";
import { PortRouter } from "../messaging/PortRouter.ts";

export interface LineToParent {
  deliver(line: string): void;
  /** Until this is called, the line keeps what the main process sends. */
  listen(receive: (line: string) => void): void;
}

/** A helper's side of the line to the main process. */
export class ParentConnection extends Emitter<ParentEvents> implements ParentPort {
  readonly #ports = new PortRouter((line) => this.line.deliver(line));
  #isStarted = false;

  constructor(private readonly line: LineToParent) {
    super();
  }

  override on<K extends keyof ParentEvents>(event: K, listener: (...args: ParentEvents[K]) => void): void {
    // The listener goes in before the line starts, since lines kept until now may arrive at once
    // and would otherwise find nobody.
    super.on(event, listener);
    this.start();
  }

  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    this.line.listen((line) => this.#receive(line));
  }

  postMessage(data: unknown): void {
    this.#ports.sendMessage(encode(data));
  }

  #receive(line: string): void {
    const frame = readFrame(line);
    if (frame.kind !== "message") {
      this.#ports.route(frame);
      return;
    }
    const port = this.#ports.portOf(frame);
    // Without a port, the spread adds no `port` key at all.
    this.emit("message", { data: decode(frame.text), ...(port && { port }) });
  }
}
