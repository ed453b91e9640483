import type { Platform } from "./platform.ts";
import type { Port } from "./port.ts";

/** Runs before any page code, main frame only. */
export type BridgeScript = (shell: BridgeShell) => void;

export interface BridgeShell {
  platform: Platform;
  /** Becomes window[name]. */
  expose(name: string, api: object): void;
  /** Rejects with the handler's message and code. */
  request(channel: string, ...args: unknown[]): Promise<any>;
  send(channel: string, ...args: unknown[]): void;
  /** Returns "stop listening". */
  listen(channel: string, listener: (payload: any, port?: Port) => void): () => void;
  /** Synchronous; "" = no file behind it. */
  getFilePath(file: File): string;
}
