import type { AppWindow } from "./windows.ts";

/** Page → main. */
export interface Channels {
  handle(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): void;
  removeHandler(channel: string): void;
  on(channel: string, listener: (sender: Sender, ...args: any[]) => void): void;
  off(channel: string, listener: (sender: Sender, ...args: any[]) => void): void;
}

export interface Sender {
  window: AppWindow | null;
  isMainFrame: boolean;
  url: string;
}
