import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { decodeText } from "@korvane/protocol";
import { omitBy } from "es-toolkit";

const TIME_LIMIT_MS = 60_000;
const KEPT_OUTPUT = 25_000;
/** As many characters, whatever their encoding. */
const KEPT_BYTES = 4 * KEPT_OUTPUT;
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
  const output = new OutputEnd(child.stdout);
  const errors = new OutputEnd(child.stderr);
  let timedOut = false;
  const stop = () => killWithDescendants(child);
  const timer = setTimeout(() => {
    timedOut = true;
    stop();
  }, TIME_LIMIT_MS);
  signal.addEventListener("abort", stop);
  try {
    await once(child, "close");
    const [stdout, stderr] = [output.text(), errors.text()];
    return { exitCode: child.exitCode, stdout, stderr, timedOut, truncated: output.isCut || errors.isCut };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
  }
}

/** The end of what a command writes. Its encoding shows only in the whole: a table may be in GBK. */
class OutputEnd {
  isCut = false;
  #bytes = Buffer.alloc(0);

  constructor(stream: Readable) {
    stream.on("data", (bytes: Buffer) => {
      const all = Buffer.concat([this.#bytes, bytes]);
      this.isCut ||= all.length > KEPT_BYTES;
      this.#bytes = all.subarray(-KEPT_BYTES);
    });
  }

  text(): string {
    const text = decodeText(this.#bytes);
    this.isCut ||= text.length > KEPT_OUTPUT;
    return text.slice(-KEPT_OUTPUT);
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
