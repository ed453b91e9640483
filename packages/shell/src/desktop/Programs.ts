import { type ChildProcessWithoutNullStreams, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import { buffer, text } from "node:stream/consumers";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";

const DEBIAN_PACKAGES = {
  ffmpeg: "ffmpeg",
  gdbus: "libglib2.0-bin",
  "secret-tool": "libsecret-tools",
  "systemd-inhibit": "systemd",
  wmctrl: "wmctrl",
  "xdg-mime": "xdg-utils",
  "xdg-open": "xdg-utils",
  xdotool: "xdotool",
  yad: "yad",
};

export type ProgramName = keyof typeof DEBIAN_PACKAGES;

export interface Outcome {
  /** Null when the program was killed, as it is at the end of its time. */
  status: number | null;
  stdout: Buffer;
  stderr: string;
}

interface RunOptions {
  /** Beside the environment that all programs get. */
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
}

export function installCommandFor(name: ProgramName): string {
  return `sudo apt-get install ${DEBIAN_PACKAGES[name]}`;
}

/** Runs the system's programs. A missing one is a `ShellUnavailableError` that says how to install it. */
export class Programs {
  constructor(
    readonly env: NodeJS.ProcessEnv,
    private readonly onMissing?: (name: ProgramName) => void,
  ) {}

  has(name: ProgramName): boolean {
    return this.#find(name) !== undefined;
  }

  /** The program's path. */
  require(name: ProgramName): string {
    const path = this.#find(name);
    if (path) return path;
    this.onMissing?.(name);
    const advice = `Install it with: ${installCommandFor(name)}`;
    throw new ShellUnavailableError(name, `The program "${name}" is missing. ${advice}`);
  }

  /** Starts a program that ends with this process, however that ends. */
  start(name: ProgramName, args: string[], { env, timeoutMs }: RunOptions = {}): ChildProcessWithoutNullStreams {
    const child = spawn(...this.#tethered(name, args), {
      env: { ...this.env, ...env },
      timeout: timeoutMs,
      killSignal: "SIGKILL",
    });
    // A program that ends without reading its input tells by its status what went wrong.
    child.stdin.on("error", () => {});
    return child;
  }

  async run(name: ProgramName, args: string[], options: RunOptions & { input?: string } = {}): Promise<Outcome> {
    const child = this.start(name, args, options);
    child.stdin.end(options.input);
    const [stdout, stderr] = await Promise.all([buffer(child.stdout), text(child.stderr), once(child, "exit")]);
    return { status: child.exitCode, stdout, stderr: stderr.trim() };
  }

  runSync(name: ProgramName, args: string[], timeoutMs?: number): Outcome {
    const { error, pid, status, stdout, stderr } = spawnSync(...this.#tethered(name, args), {
      env: this.env,
      timeout: timeoutMs,
      killSignal: "SIGKILL",
    });
    if (error && !pid) throw error;
    return { status, stdout, stderr: String(stderr).trim() };
  }

  /** setpriv has the kernel kill the program when we die, and then becomes the program: the pid stays the same. */
  #tethered(name: ProgramName, args: string[]): [string, string[]] {
    const path = this.require(name);
    const setpriv = this.#find("setpriv");
    return setpriv ? [setpriv, ["--pdeathsig", "KILL", path, ...args]] : [path, args];
  }

  #find(name: string): string | undefined {
    const folders = (this.env.PATH ?? "/usr/local/bin:/usr/bin:/bin").split(delimiter).filter(Boolean);
    return folders.map((folder) => join(folder, name)).find(isExecutable);
  }
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
