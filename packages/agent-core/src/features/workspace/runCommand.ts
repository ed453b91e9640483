import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { omitBy } from "es-toolkit";

const TIME_LIMIT_MS = 60_000;
const KEPT_OUTPUT = 25_000;
const PRIVATE_VARIABLE = /^(KORVANE|QUORELL|DUNMERE)_|TOKEN|SECRET|PASSWORD|CREDENTIAL|(^|_)KEY($|_)/i;

/**
 * Runs "$1" beside a watcher that ends the whole process group once our end of standard input closes. That happens when
 * the command has ended, and when this process has, in whatever way: so nothing outlives the call or the agent.
 */
const WATCHED_SHELL =
  'exec 3<&0; ( (read _ <&3; kill -KILL 0) >/dev/null 2>&1 & ); exec /bin/sh -c "$1" </dev/null 3<&-';

/** Under the names that the pages' view of a command reads. */
export interface CommandOutcome {
  /** Null: it was ended from outside. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Only the end of an output was kept. */
  truncated: boolean;
}

/** Runs a shell command for at most a minute, without our secrets in its environment. */
export async function runCommand(command: string, cwd: string, signal: AbortSignal): Promise<CommandOutcome> {
  signal.throwIfAborted();
  const env = omitBy(process.env, (_value, name) => PRIVATE_VARIABLE.test(String(name)));
  const child =
    process.platform === "win32"
      ? spawn(command, { cwd, env, shell: true, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] })
      : spawn("/bin/sh", ["-c", WATCHED_SHELL, "sh", command], { cwd, env, detached: true });
  const outcome = { stdout: "", stderr: "", timedOut: false, truncated: false };
  for (const name of ["stdout", "stderr"] as const) {
    child[name].setEncoding("utf8").on("data", (text: string) => {
      outcome.truncated ||= outcome[name].length + text.length > KEPT_OUTPUT;
      outcome[name] = (outcome[name] + text).slice(-KEPT_OUTPUT);
    });
  }
  const stop = () => killWithDescendants(child);
  const timer = setTimeout(() => {
    outcome.timedOut = true;
    stop();
  }, TIME_LIMIT_MS);
  signal.addEventListener("abort", stop);
  try {
    await once(child, "close");
    return { exitCode: child.exitCode, ...outcome };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
  }
}

function killWithDescendants({ pid, stdout, stderr }: ChildProcess): void {
  // A descendant that left the group would keep these open, and the call waiting.
  stdout?.destroy();
  stderr?.destroy();
  if (pid === undefined) return;
  try {
    if (process.platform === "win32") execFile("taskkill", ["/pid", String(pid), "/t", "/f"], () => {});
    else process.kill(-pid, "SIGKILL");
  } catch {
    // They have all ended by themselves.
  }
}
