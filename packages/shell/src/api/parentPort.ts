import type { Events } from "./events.ts";
import type { Port } from "./port.ts";

/** A helper process's line to the main process. */
export interface ParentPort extends Events<{ message: [{ data: any; port?: Port }] }> {
  start(): void;
  postMessage(data: unknown): void;
}
