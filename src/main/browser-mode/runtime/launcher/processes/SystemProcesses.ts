import { execFile, execFileSync } from "node:child_process";
import { promisify } from "node:util";

/** What the launcher asks of the operating system to find and end processes. No command goes through a shell. */
export interface SystemProcesses {
  platform: string;
  /** Gives the standard output. */
  run(command: string, args: string[], timeoutMs: number): Promise<string>;
  runSync(command: string, args: string[], timeoutMs: number): void;
  kill(pid: number, signal: NodeJS.Signals): void;
}

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

export function createSystemProcesses(platform: string, environment: NodeJS.ProcessEnv): SystemProcesses {
  return {
    platform,
    async run(command, args, timeout) {
      // `ps` cuts its lines at COLUMNS, and garbles a path with Chinese in it unless the locale is a Unicode one.
      const env = { ...environment, COLUMNS: undefined, LC_ALL: platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8" };
      const options = { env, timeout, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
      return (await promisify(execFile)(command, args, options)).stdout;
    },
    runSync: (command, args, timeout) =>
      void execFileSync(command, args, { timeout, stdio: "ignore", windowsHide: true }),
    kill: (pid, signal) => void process.kill(pid, signal),
  };
}

/** A browser is started detached, so it leads a group that holds all its processes; the others lead none. */
export function signalNativeProcessGroup(system: SystemProcesses, pid: number, signal: NodeJS.Signals): void {
  try {
    system.kill(-pid, signal);
  } catch {
    system.kill(pid, signal);
  }
}

export function taskkillArguments(pid: number, { force }: { force: boolean }): string[] {
  return ["/PID", String(pid), "/T", ...(force ? ["/F"] : [])];
}
