import type { Readable } from "node:stream";
import type { Events } from "./events.ts";
import type { Port } from "./port.ts";

export interface Processes {
  /** Starts a script with exactly the given environment. */
  fork(
    entry: string,
    options: { serviceName: string; env: Record<string, string>; output: "pipe" | "inherit" },
  ): HelperProcess;
  createChannel(): [Port, Port];
}

export type HelperEvents = { message: [data: any]; exit: [code: number] };

/** A helper that was killed exits with 128 plus the signal's number, never with 0 or 1. */
export interface HelperProcess extends Events<HelperEvents> {
  pid: number | undefined;
  stdout: Readable | null;
  stderr: Readable | null;
  /** Harmless on a dead process, as is `kill`. */
  postMessage(data: unknown, port?: Port): void;
  kill(): void;
}
