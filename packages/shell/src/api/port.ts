import type { Events } from "./events.ts";

export type PortEvents = { message: [data: any]; close: [] };

/** One end of a channel. `close` fires when the other end was closed, or its process or page is gone. */
export interface Port extends Events<PortEvents> {
  postMessage(data: unknown): void;
  /** Messages wait until the port is started. The first "message" listener starts it too. */
  start(): void;
  close(): void;
}
