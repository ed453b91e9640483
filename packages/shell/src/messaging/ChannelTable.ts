import type { Channels, Sender } from "../api/channels.ts";
import { Emitter } from "../Emitter.ts";

type Handler = Parameters<Channels["handle"]>[1];

/** Who in the main process answers or hears which channel. */
export class ChannelTable extends Emitter<{ [channel: string]: Parameters<Handler> }> implements Channels {
  readonly #handlers = new Map<string, Handler>();
  readonly #toLose: string[] = [];

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`A handler is already registered for '${channel}'`);
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  isHandled(channel: string): boolean {
    return this.#handlers.has(channel);
  }

  async request(sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw Object.assign(new Error(`No handler registered for '${channel}'`), { code: "NO_HANDLER" });
    return handler(sender, ...args);
  }

  /** For tests: the next message on the channel vanishes, whichever way it goes. */
  loseNext(channel: string): void {
    this.#toLose.push(channel);
  }

  /** Asked once for each message. */
  loses(channel: string): boolean {
    const index = this.#toLose.indexOf(channel);
    if (index >= 0) this.#toLose.splice(index, 1);
    return index >= 0;
  }
}
