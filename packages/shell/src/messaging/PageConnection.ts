import type { Sender } from "../api/channels.ts";
import type { Port } from "../api/port.ts";
import type { ChannelTable } from "./ChannelTable.ts";
import { decode, encode } from "./codec.ts";
import { readFrame, writeFrame } from "./frames.ts";
import { PortRouter } from "./PortRouter.ts";

/** The main process's side of the line to one document. A reload needs a new one. */
export class PageConnection {
  readonly #ports: PortRouter;
  #closed = false;

  constructor(
    private readonly channels: ChannelTable,
    private readonly sender: () => Sender,
    private readonly deliver: (line: string) => void,
  ) {
    this.#ports = new PortRouter(deliver);
  }

  send(channel: string, payload: unknown, port?: Port): void {
    const text = encode([channel, payload]);
    if (!this.channels.loses(channel)) this.#ports.sendMessage(text, port);
  }

  /** Takes one whole text from the document's `BridgeConnection`. */
  receive(line: string): void {
    if (this.#closed) return;
    const frame = readFrame(line);
    if (frame.kind !== "message" && frame.kind !== "request") {
      this.#ports.route(frame);
      return;
    }
    const [channel, ...args] = decode(frame.text) as [string, ...unknown[]];
    if (this.channels.loses(channel)) return;
    if (frame.kind === "message") this.channels.emit(channel, this.sender(), ...args);
    else void this.#answer(frame.id, channel, args);
  }

  /** The document is gone: its ports close, and late answers are dropped. */
  close(): void {
    this.#closed = true;
    this.#ports.close();
  }

  async #answer(id: number, channel: string, args: unknown[]): Promise<void> {
    const line = await this.channels
      .request(this.sender(), channel, args)
      .then((result) => writeFrame("result", id, encode(result)))
      .catch((error: unknown) => writeFrame("failure", id, encode(toRejection(error))));
    if (!this.#closed) this.deliver(line);
  }
}

/** Whatever a handler throws, the page gets an error with its message and code. */
export function toRejection(thrown: unknown): Error {
  const { name, message, stack, code } = Object(thrown) as Record<string, unknown>;
  return Object.assign(
    new Error(typeof message === "string" ? message : String(thrown)),
    typeof name === "string" && { name },
    typeof stack === "string" && { stack },
    (typeof code === "string" || typeof code === "number") && { code },
  );
}
