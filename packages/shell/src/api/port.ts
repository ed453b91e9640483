import type { Events } from "./events.ts";

export interface Port extends Events<{ message: [data: any]; close: [] }> {
  /** The first "message" listener starts it too. */
  postMessage(data: unknown): void;
  start(): void;
  close(): void;
}
