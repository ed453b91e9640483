import type { Events, Preventable } from "./events.ts";
import type { AppWindow } from "./windows.ts";

/** Why a process ended. */
export interface Loss {
  reason: "clean-exit" | "crashed" | "killed" | "oom" | "launch-failed";
  exitCode: number;
}

/** Something that the user must install before a feature works. */
export interface MissingSoftware {
  feature: "keyring" | "dialogs" | "opening";
  installCommand: string;
}

export type AppEvents = {
  /** Fires on every quit request, whoever makes it. */
  "before-quit": [Preventable];
  /** Fires once, when a quit has closed all windows. */
  "will-quit": [];
  /** The application was launched again; `argv` is that launch's whole command line. */
  "second-instance": [argv: string[]];
  /** The dock icon was clicked (macOS only). */
  activate: [];
  /** The system hands over a link (macOS only). */
  "open-url": [Preventable, url: string];
  "window-created": [AppWindow];
  /** The process behind a window's page has ended. */
  "page-gone": [AppWindow, Loss];
  /** A helper process or the browser behind the windows has ended. */
  "child-gone": [Loss & { type: "helper" | "browser"; serviceName?: string }];
  /** A call has just failed for want of it. Telling the user is left to the application, which knows their language. */
  "software-missing": [MissingSoftware];
};

/** The life of the application, its folders and its surroundings. */
export interface App extends Events<AppEvents> {
  isReady(): boolean;
  /** Rejects with a `ShellUnavailableError` when no window could ever open here. */
  whenReady(): Promise<void>;
  /** Emits `before-quit`, closes every window, emits `will-quit` and ends the process. One veto ends the attempt. */
  quit(): void;
  /** Ends the process at once, without any event. */
  exit(code?: number): never;
  /** Starts the application again once this process has ended. `args` is everything after the executable. */
  relaunch(args: string[], executable?: string): void;
  /** Tells the program that started this one how far it is, if that program asked for it. */
  tellLauncher(word: string): void;
  /** Takes the lock of the user-data folder in force. After `false`, `quit()` hands our arguments to the holder. */
  requestSingleInstanceLock(): boolean;
  /** For a quit that is certain: a launch from now on waits until this process has ended, and then starts anew. */
  stopTakingLaunches(): void;
  /** Brings the last used window to the front. */
  focus(): void;
  isOnline(): boolean;

  name(): string;
  /** Never moves the user-data folder. */
  setName(name: string): void;
  path(
    name: "userData" | "appData" | "temp" | "home" | "downloads" | "documents" | "app" | "resources" | "exe",
  ): string;
  /** Must be called before the lock is requested. */
  setUserData(dir: string): void;
  /** The application's language tag, such as "zh-CN". */
  locale(): string;
  /** The operating system's language tag. */
  systemLocale(): string;
  version: string;
  versions: { shell: string; engine: string; runtime: string };
  isPackaged: boolean;
  /** The variables that a detached child needs to open a window. */
  desktopEnv(): Record<string, string>;
  /** Has the system open links of the scheme with `command` (by default this application); false when it can't. */
  registerUrlScheme(scheme: string, command?: string[]): boolean;
}
