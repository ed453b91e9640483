import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Control } from "../api/control.ts";
import { type DesktopState, scriptControl } from "../scripted/DesktopScript.ts";
import { FolderScript } from "../scripted/FolderScript.ts";
import { allowEnding, ControlServer } from "./real/ControlServer.ts";
import { isAlive, processFamily, signal } from "./real/processFamily.ts";
import { RealPage } from "./real/RealPage.ts";
import { waitUntil } from "./real/waitUntil.ts";

export interface LaunchOptions {
  args?: string[];
  env?: Record<string, string>;
  /** Gets the command that starts the application, and gives one that runs it: in a terminal, say, or with a limit. */
  wrap?(command: string[]): string[];
  /** An X display such as ":91". Without one the windows are headless. */
  display?: string;
  /** A home to use and leave in place: launched there again, the application finds its data and keyring. */
  home?: string;
  /** Lets the test steer the pages only: tray, dialogs, notifications, links and keyring are the system's own. */
  onSystemDesktop?: boolean;
  /** What `test.set` would set, in force from the application's first line. */
  state?: Partial<DesktopState>;
}

export interface LaunchedApp {
  /** Steers the main process that runs now, and waits for one while the application restarts. */
  test: Control;
  /** The process that was launched; after a relaunch, `mainPid` names its successor. */
  process: ChildProcess;
  home: string;
  /** The launched process's exit code; null when a signal ended it. */
  exited: Promise<number | null>;
  /** All that it has written to standard output and error. */
  output(): string;
  /** The test's steps that it has yet to answer. */
  unanswered(): string[];
  mainPid(): Promise<number>;
  /** Every living process of this launch: main, helpers, watchdogs, browsers. */
  processIds(): number[];
  /** Asks the main process to quit, as the system does, and waits until it has ended. */
  quit(): Promise<void>;
  /** Kills whatever is left, and removes the home unless the test gave it. Every launch needs this. */
  stop(): Promise<void>;
}

/** Chromium puts a socket into the temporary folder, and a socket's path ends at 107 bytes. */
const LONGEST_TEMP_PATH = 55;

/** Starts the real application with real windows. Settles at once: the first step that needs a window waits for it. */
export async function launchApp(entry: string, options: LaunchOptions = {}): Promise<LaunchedApp> {
  const folder = mkdtempSync(join(tmpdir(), "korvane-app-"));
  const socketPath = join(folder, "control");
  const home = options.home ?? join(folder, "home");
  const script = new FolderScript(folder);
  if (options.state) script.set(options.state);

  let output = "";
  const processIds = () => processFamily(folder);
  const control = new ControlServer(() => {
    const hasEnded = child.exitCode !== null || child.signalCode !== null;
    // Asked twice: a successor can start, and its parent end, while the list is being made.
    if (hasEnded && processIds().length + processIds().length === 0) {
      throw new Error(`The application has ended (${child.exitCode ?? child.signalCode}).\n${output.slice(-4000)}`);
    }
  });
  await control.listen(socketPath);

  const command = [process.execPath, entry, ...(options.args ?? [])];
  const [program = "", ...args] = options.wrap?.(command) ?? command;
  const child = spawn(program, args, {
    env: {
      ...environmentIn(home),
      DISPLAY: options.display,
      SHELL_CONTROL: socketPath,
      SHELL_DESKTOP: options.onSystemDesktop ? "system" : undefined,
      ...options.env,
    },
    stdio: ["ignore", "pipe", "pipe"],
    // A process group that loses its leader is continued by the kernel. If that were the test run's own group, an
    // application that a test has stopped would go on with it.
    detached: true,
  });
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
  }

  return {
    process: child,
    home,
    exited: new Promise((resolve) => child.on("exit", resolve)),
    output: () => output,
    unanswered: () => control.unanswered(),
    mainPid: async () => (await control.main()).pid,
    processIds,
    test: { ...scriptControl(script), ...remoteControl(control) },
    async quit() {
      const { pid } = await control.main();
      signal(pid, "SIGTERM");
      await waitUntil("the application to quit", () => !isAlive(pid));
    },
    async stop() {
      await killAll(processIds);
      control.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

function remoteControl(control: ControlServer): Omit<Control, "set" | "answer" | "recorded"> {
  return {
    emit: (...args) => control.call("emit", ...args).catch(allowEnding),
    tray: () => control.call("tray"),
    clickTray: (label) => control.call("clickTray", label).catch(allowEnding),
    notification: (index, event) => control.call("notification", index, event),
    exitHelper: (serviceName, code) => control.call("exitHelper", serviceName, code),
    loseNext: (channel) => control.call("loseNext", channel),
    page: (index = 0) => new RealPage(control, index),
  };
}

/** Our environment, without anything that leads to the developer's desktop, files or test runner. */
function environmentIn(home: string): NodeJS.ProcessEnv {
  const folders = {
    HOME: home,
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local/share"),
    XDG_STATE_HOME: join(home, ".local/state"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ...(join(home, "tmp").length <= LONGEST_TEMP_PATH && { TMPDIR: join(home, "tmp") }),
  };
  for (const path of Object.values(folders)) mkdirSync(path, { recursive: true, mode: 0o700 });
  const foreign = /^(XDG_|DBUS_|WAYLAND_|VITEST|KORVANE_|NODE_ENV$|NODE_OPTIONS$)/;
  return { ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !foreign.test(name))), ...folders };
}

export async function killAll(processIds: () => number[]): Promise<void> {
  // A child is found only through its parent, so those seen once are remembered.
  const seen = new Set<number>();
  await waitUntil("the application's processes to end", () => {
    for (const pid of seen) if (!isAlive(pid)) seen.delete(pid);
    // Looking for more reads of every process on this machine.
    if (seen.size > 0) return false;
    for (const pid of processIds().filter(isAlive)) {
      signal(pid, "SIGKILL");
      seen.add(pid);
    }
    return seen.size === 0;
  });
}
