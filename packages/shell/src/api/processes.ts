import type { Readable } from "node:stream";
import type { Events } from "./events.ts";
import type { Port } from "./port.ts";

export interface Processes {
  fork(
    entry: string,
    options: { serviceName: string; env: Record<string, string>; output: "pipe" | "inherit" },
  ): HelperProcess;
  createChannel(): [Port, Port];
}

export interface HelperProcess extends Events<{ message: [data: any]; exit: [code: number] }> {
  pid: number | undefined;
  stdout: Readable | null;
  stderr: Readable | null;
  /** Harmless on a dead process. */
  postMessage(data: unknown, port?: Port): void;
  kill(): void;
}
