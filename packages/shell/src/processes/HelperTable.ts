/*
 * Keeps each running helper's connection in a map, together with its service name. `fork` adds the
 * entry; the end callback removes it and then emits "child-gone" with the loss and the name.
 * `find` reads the same map, so an ended helper is no longer found.
 */
import type { Processes } from "../api/processes.ts";
import type { AppEmitter } from "../app/BaseApp.ts";
import { createChannel } from "../messaging/PortRouter.ts";
import { type Child, type ChildListener, HelperConnection } from "./HelperConnection.ts";

export type ForkOptions = Parameters<Processes["fork"]>[1];
export type StartChild = (entry: string, options: ForkOptions, listener: ChildListener) => Child;

/** Starts helpers, knows the running ones, and tells the application of each one's end. */
export class HelperTable implements Processes {
  readonly createChannel = createChannel;
  readonly #running = new Map<HelperConnection, string>();

  constructor(
    private readonly app: AppEmitter,
    private readonly startChild: StartChild,
  ) {}

  fork(entry: string, options: ForkOptions): HelperConnection {
    const { serviceName } = options;
    const helper: HelperConnection = new HelperConnection(
      (listener) => this.startChild(entry, options, listener),
      (loss) => {
        // `helper` has its value only once the constructor has returned, so `startChild` must not
        // report an end before that.
        this.#running.delete(helper);
        this.app.emit("child-gone", { ...loss, type: "helper", serviceName });
      },
    );
    this.#running.set(helper, serviceName);
    return helper;
  }

  /** The youngest running helper of that name. */
  find(serviceName: string): HelperConnection | undefined {
    // A Map keeps the order of insertion, so of two helpers with the same name the last match is
    // the one forked later.
    return [...this.#running].findLast(([, name]) => name === serviceName)?.[0];
  }
}
