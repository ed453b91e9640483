import type { AppWindow } from "./windows.ts";

/** What pages send to the main process. */
export interface Channels {
  /** Answers the requests on a channel. A channel has one handler; a second one throws. */
  handle(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): void;
  removeHandler(channel: string): void;
  /** Hears the one-way messages on a channel. */
  on(channel: string, listener: (sender: Sender, ...args: any[]) => void): void;
  off(channel: string, listener: (sender: Sender, ...args: any[]) => void): void;
}

export interface Sender {
  window: AppWindow | null;
  isMainFrame: boolean;
  url: string;
}
