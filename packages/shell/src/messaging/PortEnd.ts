import type { Port, PortEvents } from "../api/port.ts";
import { Emitter } from "../Emitter.ts";
import { decode, encode } from "./codec.ts";

/** Somewhere that takes a port's encoded messages, and at last the news that no more will come. */
export interface PortSink {
  accept(text: string): void;
  end(): void;
}

/** The end of a channel that code in this process holds. */
export class PortEnd extends Emitter<PortEvents> implements Port {
  #state: "waiting" | "started" | "closed" | "sent-on" = "waiting";
  #inbox: string[] = [];
  /** Taken from the inbox and reversed, since taking from the front of a long array is slow. */
  #due: string[] = [];
  #otherEndClosed = false;
  #deliveryPlanned = false;

  /** Where the other end's messages come in. */
  readonly sink: PortSink = {
    accept: (text) => {
      if (this.#state === "closed") return;
      this.#inbox.push(text);
      this.#planDelivery();
    },
    end: () => {
      this.#otherEndClosed = true;
      this.#planDelivery();
    },
  };

  constructor(readonly otherEnd: PortSink) {
    super();
  }

  override on<K extends keyof PortEvents>(event: K, listener: (...args: PortEvents[K]) => void): void {
    super.on(event, listener);
    if (event === "message") this.start();
    else this.#planDelivery();
  }

  postMessage(data: unknown): void {
    const text = encode(data);
    if (this.#isUsable()) this.otherEnd.accept(text);
  }

  start(): void {
    if (this.#state !== "waiting") return;
    this.#state = "started";
    this.#planDelivery();
  }

  close(): void {
    if (!this.#isUsable()) return;
    this.#state = "closed";
    this.#inbox = [];
    this.#due = [];
    this.otherEnd.end();
  }

  /** Gives this end up for another process: what it has not yet delivered goes to `successor`, as does all that follows. */
  sendOn(successor: PortSink): void {
    const isOver = this.#otherEndClosed || !this.#isUsable();
    this.#state = "sent-on";
    for (let text = this.#next(); text !== undefined; text = this.#next()) successor.accept(text);
    Object.assign(this.sink, successor);
    if (isOver) successor.end();
  }

  get wasSentOn(): boolean {
    return this.#state === "sent-on";
  }

  #isUsable(): boolean {
    return this.#state === "waiting" || this.#state === "started";
  }

  #next(): string | undefined {
    if (this.#due.length === 0) this.#due = this.#inbox.splice(0).reverse();
    return this.#due.pop();
  }

  #planDelivery(): void {
    if (this.#deliveryPlanned) return;
    this.#deliveryPlanned = true;
    void Promise.resolve().then(() => {
      this.#deliveryPlanned = false;
      this.#deliver();
    });
  }

  #deliver(): void {
    while (this.#state === "started") {
      const text = this.#next();
      if (text === undefined) break;
      try {
        this.emit("message", decode(text));
      } catch (error) {
        // A listener's bug goes to the top of the process, but must not hold up the messages behind it.
        this.#planDelivery();
        throw error;
      }
    }
    if (
      this.#otherEndClosed &&
      this.#inbox.length + this.#due.length === 0 &&
      this.#isUsable() &&
      this.isHeard("close")
    ) {
      this.#state = "closed";
      this.emit("close");
    }
  }
}
