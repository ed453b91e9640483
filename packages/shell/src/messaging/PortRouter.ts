import type { Port } from "../api/port.ts";
import { type Frame, NO_PORT, writeFrame } from "./frames.ts";
import { PortEnd, type PortSink } from "./PortEnd.ts";

/** Makes two connected ports. */
export function createChannel(): [Port, Port] {
  const first: PortEnd = new PortEnd({ accept: (text) => second.sink.accept(text), end: () => second.sink.end() });
  const second = new PortEnd(first.sink);
  return [first, second];
}

/**
 * The ports that cross one line between two processes, by id. Each side of the line has a router. In the main process
 * it passes texts on without decoding them, so a page and a helper talk at little cost to it.
 */
export class PortRouter {
  readonly #routes = new Map<number, PortSink>();
  #lastId = NO_PORT;
  #closed = false;

  constructor(private readonly deliver: (line: string) => void) {}

  /** Sends a message to the other side, and with it the port, which is of no use here afterwards. */
  sendMessage(text: string, port?: Port): void {
    if (this.#closed) port?.close();
    else if (port) this.#sendWithPort(text, port);
    else this.deliver(writeFrame("message", NO_PORT, text));
  }

  /** The port that came with a message from the other side, if any. */
  portOf({ id }: Frame): Port | undefined {
    if (id === NO_PORT) return undefined;
    const port = new PortEnd(this.#sinkAcross(id));
    this.#routes.set(id, port.sink);
    return port;
  }

  /** Takes a port's frame from the other side; frames of other kinds are ignored. */
  route({ kind, id, text }: Frame): void {
    const sink = this.#routes.get(id);
    if (kind === "port-message") sink?.accept(text);
    if (kind === "port-close" && this.#routes.delete(id)) sink?.end();
  }

  /** The other side is gone: whoever holds the opposite end of one of its ports hears `close`. */
  close(): void {
    this.#closed = true;
    const sinks = [...this.#routes.values()];
    this.#routes.clear();
    for (const sink of sinks) sink.end();
  }

  #sendWithPort(text: string, port: Port): void {
    if (!(port instanceof PortEnd) || port.wasSentOn) {
      throw new TypeError("Only a port from createChannel can be sent, and only once.");
    }
    const id = ++this.#lastId;
    this.#routes.set(id, port.otherEnd);
    this.deliver(writeFrame("message", id, text));
    port.sendOn(this.#sinkAcross(id));
  }

  #sinkAcross(id: number): PortSink {
    return {
      accept: (text) => {
        if (this.#routes.has(id)) this.deliver(writeFrame("port-message", id, text));
      },
      end: () => {
        if (this.#routes.delete(id)) this.deliver(writeFrame("port-close", id));
      },
    };
  }
}
