import type { Events, Preventable } from "./events.ts";
import type { AppWindow } from "./windows.ts";

export interface Loss {
  reason: "clean-exit" | "crashed" | "killed" | "oom" | "launch-failed";
  exitCode: number;
}

export interface App
  extends Events<{
    /** Every quit request, whoever makes it. */
    "before-quit": [Preventable];
    /** Once, when all windows have closed. */
    "will-quit": [];
    /** The other launch's arguments. */
    "second-instance": [argv: string[]];
    /** MacOS. */
    activate: [];
    "open-url": [Preventable, url: string];
    "window-created": [AppWindow];
    "page-gone": [AppWindow, Loss];
    "child-gone": [Loss & { type: "helper" | "browser"; serviceName?: string }];
  }> {
  isReady(): boolean;
  whenReady(): Promise<void>;
  /** Before-quit, windows' close, will-quit, end. */
  quit(): void;
  /** At once, without those events. */
  exit(code?: number): never;
  /** Once this process has ended; args = all after the executable. */
  relaunch(args: string[]): void;
  /** Of the user-data folder in force. */
  requestSingleInstanceLock(): boolean;
  /** Last used window to the front. */
  focus(): void;
  isOnline(): boolean;
  /** Never moves the user-data folder. */
  name(): string;
  setName(name: string): void;
  path(
    name: "userData" | "appData" | "temp" | "home" | "downloads" | "documents" | "app" | "resources" | "exe",
  ): string;
  /** Before the lock. */
  setUserData(dir: string): void;
  /** Application's; operating system's. */
  locale(): string;
  systemLocale(): string;
  version: string;
  versions: { shell: string; engine: string; runtime: string };
  isPackaged: boolean;
  /** What a detached child needs to open a window. */
  desktopEnv(): Record<string, string>;
  registerUrlScheme(scheme: string, command?: string[]): boolean;
}
