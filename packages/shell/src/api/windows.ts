import type { Events, Preventable } from "./events.ts";
import type { Port } from "./port.ts";

export interface Windows {
  create(options: WindowOptions): AppWindow;
  all(): AppWindow[];
  focused(): AppWindow | null;
}

export interface WindowOptions {
  /** A file in `pagesDir`. */
  page: string;
  query?: Record<string, string>;
  /** The path of the built bridge script. */
  bridge: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  show?: boolean;
  /** Draws the system's window buttons over the page, where the platform can. */
  overlay?: { color: string; symbolColor: string; height: number };
  /** Makes the window frameless, transparent, on top and absent from the taskbar, where the platform can. */
  panel?: boolean;
}

export type WindowEvents = {
  "ready-to-show": [];
  close: [Preventable];
  closed: [];
  "session-end": [];
  show: [];
  hide: [];
  minimize: [];
  restore: [];
  "enter-full-screen": [];
  "leave-full-screen": [];
  "navigation-started": [{ inPage: boolean }];
  "stopped-loading": [];
  "finished-loading": [];
  "failed-loading": [error: string];
  unresponsive: [];
  responsive: [];
  console: [
    { level: "error" | "warn" | "info" | "debug"; text: string; stack?: string; source: "renderer" | "bridge" },
  ];
};

/** A window and its one page. */
export interface AppWindow extends Events<WindowEvents> {
  id: number;
  url(): string;
  processId(): number | undefined;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  isLoadingMainFrame(): boolean;
  /** The page's process has ended, and nothing has been loaded since. */
  isCrashed(): boolean;
  reload(): void;
  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  moveTop(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(on: boolean): void;
  setAlwaysOnTop(on: boolean): void;
  bounds(): Rect;
  setBounds(bounds: Rect): void;
  /** Asks the `close` listeners first. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  openDevTools(): void;
  /** Messages arrive in order. Throws when the window is destroyed. */
  send(channel: string, payload?: unknown): void;
  sendPort(channel: string, payload: unknown, port: Port): void;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}
