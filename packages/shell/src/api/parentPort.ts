import type { Events } from "./events.ts";
import type { Port } from "./port.ts";

export type ParentEvents = { message: [{ data: any; port?: Port }] };

/** A helper process's line to the main process. */
export interface ParentPort extends Events<ParentEvents> {
  start(): void;
  postMessage(data: unknown): void;
}
