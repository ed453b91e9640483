/*
 * Plays the desktop application inside the test's own process, without starting anything. What the
 * app would ask of the system it reads from a shared script at each call, so a test can change the
 * answers midway, and a relaunch is written to that script instead of being carried out. Ending
 * leaves an exit code in a field, and `exit` throws besides so that the code after it does not
 * run.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { App } from "../../api/app.ts";
import { BaseApp } from "../../app/BaseApp.ts";
import type { ClosableWindow } from "../../app/closeWindows.ts";
import type { DesktopScript } from "../../scripted/DesktopScript.ts";
import type { MemoryWindows } from "./MemoryWindows.ts";

const APP_NAME = "Korvane";

/** What `app.exit` throws in memory, since it may neither return nor end the test's process. */
export class TestShellExit extends Error {
  override readonly name = "TestShellExit";

  constructor(readonly exitCode: number) {
    super(`The application exited with code ${exitCode}.`);
  }
}

interface MemoryAppOptions {
  home: string;
  userData?: string;
  isPackaged: boolean;
  script: DesktopScript;
  /**
   * A function rather than a value, because the windows are themselves built with an app.
   */
  windows(): MemoryWindows;
}

export class MemoryApp extends BaseApp implements App {
  version = "1.0.0";
  readonly versions = { shell: "1.0.0", engine: "in-memory", runtime: process.versions.node };
  readonly isPackaged: boolean;
  exitCode: number | null = null;

  constructor(private readonly options: MemoryAppOptions) {
    const { home } = options;
    // With a home of `/tmp/h` and no `userData`, the data folder becomes `/tmp/h/.config/Korvane`.
    const paths = {
      home,
      appData: join(home, ".config"),
      userData: options.userData ?? join(home, ".config", APP_NAME),
      downloads: join(home, "Downloads"),
      documents: join(home, "Documents"),
      temp: tmpdir(),
      app: process.cwd(),
      resources: join(process.cwd(), "resources"),
      exe: process.execPath,
    };
    super(APP_NAME, paths, Promise.resolve());
    this.isPackaged = options.isPackaged;
  }

  exit(code = 0): never {
    // The first code stays: after `exit(3)`, a later `exit(0)` leaves 3 here, though its error
    // carries 0.
    this.exitCode ??= code;
    throw new TestShellExit(code);
  }

  relaunch(args: string[], executable?: string): void {
    // Without an executable the key is left out altogether, not recorded as undefined.
    this.options.script.record({ kind: "relaunch", data: { args, ...(executable && { executable }) } });
  }

  requestSingleInstanceLock(): boolean {
    return true;
  }

  // No other process can launch this one.
  tellLauncher(): void {}

  stopTakingLaunches(): void {}

  focus(): void {
    this.options.windows().lastUsed()?.focus();
  }

  isOnline(): boolean {
    return this.options.script.state().online;
  }

  locale(): string {
    return this.options.script.state().locale;
  }

  systemLocale(): string {
    return this.locale();
  }

  desktopEnv(): Record<string, string> {
    return { NO_AT_BRIDGE: "1", DBUS_SESSION_BUS_ADDRESS: "disabled:" };
  }

  registerUrlScheme(): boolean {
    return true;
  }

  protected openWindows(): ClosableWindow[] {
    return this.options.windows().all();
  }

  protected async end(): Promise<void> {
    // Keeps a code that `exit` has set already; otherwise the end counts as 0.
    this.exitCode ??= 0;
  }
}
