import type { Platform } from "./platform.ts";
import type { Port } from "./port.ts";

/** The default export of a bridge script. It runs before any page code, in the main frame only. */
export type BridgeScript = (shell: BridgeShell) => void;

export interface BridgeShell {
  platform: Platform;
  /** Makes `api` available to the page as `window[name]`. */
  expose(name: string, api: object): void;
  /** Asks the channel's handler in the main process; rejects with the message and code of what it throws. */
  request(channel: string, ...args: unknown[]): Promise<any>;
  send(channel: string, ...args: unknown[]): void;
  /** Returns the function that stops listening. */
  listen(channel: string, listener: (payload: any, port?: Port) => void): () => void;
  /** The path of a dropped or picked file, or "" when no file on disk is behind it. */
  getFilePath(file: File): string;
}
