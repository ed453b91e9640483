import { spawn } from "node:child_process";
import { mkdirSync, readFileSync, writeSync } from "node:fs";
import { networkInterfaces } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { App } from "../api/app.ts";
import type { ShellConfig } from "../api/shell.ts";
import type { Programs } from "../desktop/Programs.ts";
import type { DesktopScript } from "../scripted/DesktopScript.ts";
import { BaseApp } from "./BaseApp.ts";
import type { ClosableWindow } from "./closeWindows.ts";
import { desktopEnvironment, localeOf } from "./environment.ts";
import { InstanceLock } from "./InstanceLock.ts";
import { isSteerable } from "./isSteerable.ts";
import { registerUrlScheme } from "./registerUrlScheme.ts";
import { desktopEntriesFolder, systemPaths } from "./systemPaths.ts";

const SHELL_VERSION = "0.1.0";
/**
 * Where a parent that names itself in SHELL_LAUNCHER reads lines of JSON: words about the start, `LEFT` at an end that was
 * asked for, and as an array the command to start next. `npm start` does (scripts/start.mjs).
 */
const LAUNCHER_FD = 3;
const LEFT = "left";

export interface Manifest {
  version: string;
  isPackaged: boolean;
}

/** What the application's life needs of the program that draws its windows. */
export interface WindowToolkit {
  /** Throws when no window could ever open here. */
  requireInstalled(): void;
  start(): void;
  windows(): ClosableWindow[];
  focusLastUsed(): void;
  version(): string;
  close(): Promise<void>;
}

interface SystemAppParts {
  config: ShellConfig;
  manifest: Manifest;
  env: NodeJS.ProcessEnv;
  programs: Programs;
  toolkit: WindowToolkit;
  /** Present when a test plays the system. */
  script: DesktopScript | undefined;
  log(message: string): void;
}

export function readManifest(appPath: string): Manifest {
  const { version, packaged } = JSON.parse(readFileSync(join(appPath, "package.json"), "utf8"));
  return { version: String(version), isPackaged: Boolean(packaged) };
}

/** The life of this process on Linux. */
export class SystemApp extends BaseApp implements App {
  readonly version: string;
  readonly versions: App["versions"];
  readonly isPackaged: boolean;
  #lock: { lock: InstanceLock; isOurs: boolean } | undefined;
  #successor: { executable: string; args: string[] } | undefined;

  constructor(private readonly parts: SystemAppParts) {
    const { config, env, manifest, toolkit } = parts;
    const ready = setImmediate().then(() => toolkit.requireInstalled());
    super(config.appName, systemPaths(env, config.appPath, config.appName), ready);
    this.version = manifest.version;
    this.isPackaged = manifest.isPackaged;
    let engine: string | undefined;
    this.versions = {
      shell: SHELL_VERSION,
      runtime: process.versions.node,
      // Asking starts a process, so only those who want to know wait for it.
      get engine() {
        engine ??= toolkit.version();
        return engine;
      },
    };
  }

  override setUserData(dir: string): void {
    if (this.#lock?.isOurs) throw new Error("The user-data folder can't move once its lock is taken.");
    super.setUserData(dir);
  }

  requestSingleInstanceLock(): boolean {
    if (this.#lock?.isOurs) return true;
    const lock = new InstanceLock(this.path("userData"), this.parts.env);
    const isOurs = lock.acquire((argv) => this.emit("second-instance", argv));
    this.#lock = { lock, isOurs };
    if (isOurs) this.parts.toolkit.start();
    return isOurs;
  }

  stopTakingLaunches(): void {
    this.#lock?.lock.stopTakingLaunches();
  }

  exit(code = 0): never {
    if (code === 0) this.tellLauncher(LEFT);
    return process.exit(code);
  }

  tellLauncher(message: string | string[]): void {
    if (this.#hasLauncher()) writeSync(LAUNCHER_FD, `${JSON.stringify(message)}\n`);
  }

  relaunch(args: string[], executable = this.path("exe")): void {
    this.#successor = { executable, args: [...args] };
    this.parts.script?.record({ kind: "relaunch", data: { args } });
  }

  /** Makes signals ask for a quit, and sees to lock and successor however the process comes to exit. */
  watchProcess(): void {
    for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(signal, () => this.quit());
    // Every write fails once the terminal is closed. As an uncaught error that would be logged, and so fail again.
    for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
    const leave = () => this.#leave();
    // Hooks run in the order in which they were added. This one must be the last, as the others still use the folder.
    process.on("exit", leave).on("newListener", (event, listener) => {
      if (event === "exit" && listener !== leave) queueMicrotask(() => process.off("exit", leave).on("exit", leave));
    });
  }

  focus(): void {
    this.parts.toolkit.focusLastUsed();
  }

  isOnline(): boolean {
    const addresses = Object.values(networkInterfaces()).flat();
    return this.parts.script?.state().online ?? addresses.some((address) => address?.internal === false);
  }

  locale(): string {
    return this.systemLocale();
  }

  systemLocale(): string {
    return this.parts.script?.state().locale ?? localeOf(this.parts.env);
  }

  desktopEnv(): Record<string, string> {
    return desktopEnvironment(this.parts.env, isSteerable(this));
  }

  registerUrlScheme(scheme: string, command = [this.path("exe"), this.path("app")]): boolean {
    const { programs, env, log } = this.parts;
    try {
      // xdg-mime writes its list there, and reports success even when the folder is missing.
      mkdirSync(this.path("appData"), { recursive: true });
      const folder = desktopEntriesFolder(env, this.path("home"));
      registerUrlScheme(programs, folder, { scheme, appName: this.name(), command });
      return true;
    } catch (error) {
      log(`Links of the scheme "${scheme}" could not be registered. ${error}`);
      return false;
    }
  }

  protected openWindows(): ClosableWindow[] {
    return this.parts.toolkit.windows();
  }

  protected async end(): Promise<void> {
    try {
      const holder = this.#lock?.isOurs === false && (await this.#lock.lock.handOver(process.argv));
      if (holder === "gone") this.relaunch(process.argv.slice(1));
      await this.parts.toolkit.close();
    } finally {
      this.exit(0);
    }
  }

  #leave(): void {
    this.#lock?.lock.release();
    if (!this.#successor) return;
    const { executable, args } = this.#successor;
    const { env } = this.parts;
    // Started there, the successor stays in the terminal: its output is seen, and Ctrl+C ends it.
    if (this.#hasLauncher()) this.tellLauncher([executable, ...args]);
    else spawn(executable, args, { detached: true, stdio: "ignore", env }).unref();
  }

  #hasLauncher(): boolean {
    return this.parts.env.SHELL_LAUNCHER === String(process.ppid);
  }
}
