import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { decodeAs, decodeText, encodingOf } from "@korvane/protocol";
import { omitBy } from "es-toolkit";

const TIME_LIMIT_MS = 60_000;
/** In bytes. A table's columns are named at its start, and a failure stands at the end. */
const KEPT = { start: 4_000, end: 12_000 };
const PRIVATE_VARIABLE = /^(KORVANE|QUORELL|DUNMERE)_|TOKEN|SECRET|PASSWORD|CREDENTIAL|(^|_)KEY($|_)/i;

/**
 * Runs its arguments beside a watcher that ends the whole process group once our end of standard input closes. That
 * happens when the command has ended, and when this process has, in whatever way: so nothing outlives the call or the
 * agent. What runs at that moment, it first tells on the fourth line, by the system's own `ps`: the command may have put
 * another one into the user's path.
 */
const WATCHED_SHELL =
  "exec 4<&0; ( (read _ <&4; command -p ps -A -o pgid= -o args= >&3; kill -KILL 0) >/dev/null 2>&1 & ); " +
  'exec "$@" </dev/null 3>&- 4<&-';

/** Under the names that the pages' view of a command reads. */
export interface CommandOutcome {
  /** Null: it was ended from outside. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** The middle of an output was left out, as a line there says. */
  truncated: boolean;
  /** What the command had started and left running. It was ended. */
  leftRunning: string[];
}

/** Runs a shell command for at most a minute, without our secrets in its environment. */
export async function runCommand(
  command: string,
  { cwd, signal, starter }: { cwd: string; signal: AbortSignal; starter: string[] },
): Promise<CommandOutcome> {
  signal.throwIfAborted();
  const env = omitBy(process.env, (_value, name) => PRIVATE_VARIABLE.test(String(name)));
  const child =
    process.platform === "win32"
      ? spawn(command, { cwd, env, shell: true, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] })
      : spawn("/bin/sh", ["-c", WATCHED_SHELL, "sh", ...starter, "/bin/sh", "-c", command], {
          cwd,
          env,
          detached: true,
          stdio: Array(4).fill("pipe"),
        });
  const output = new KeptOutput(child.stdout);
  const errors = new KeptOutput(child.stderr);
  let processes = "";
  child.stdio[3]?.on("data", (bytes) => {
    processes += bytes;
  });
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
    const truncated = output.isCut || errors.isCut;
    const leftRunning = commandsIn(processes, child.pid).filter((it) => it !== `/bin/sh -c ${command}`);
    return { exitCode: child.exitCode, stdout, stderr, timedOut, truncated, leftRunning };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
  }
}

/** Of the group, without the watcher, its `ps` and what has ended already. */
function commandsIn(processes: string, group: number | undefined): string[] {
  return processes.split("\n").flatMap((line) => {
    const [, pgid, args = ""] = /^ *(\d+) (.*)$/.exec(line) ?? [];
    return Number(pgid) === group && !/^ps -A|exec 4<&0|<defunct>/.test(args) ? args.trim() : [];
  });
}

/** The start and the end of what a command writes. Its encoding shows only in the whole: a table may be in GBK. */
class KeptOutput {
  #start = Buffer.alloc(0);
  #end = Buffer.alloc(0);
  #length = 0;

  constructor(stream: Readable) {
    stream.on("data", (bytes: Buffer) => {
      this.#length += bytes.length;
      const room = KEPT.start - this.#start.length;
      this.#start = Buffer.concat([this.#start, bytes.subarray(0, room)]);
      this.#end = Buffer.concat([this.#end, bytes.subarray(room)]).subarray(-KEPT.end);
    });
  }

  get isCut(): boolean {
    return this.#length > KEPT.start + KEPT.end;
  }

  text(): string {
    const kept = Buffer.concat([this.#start, this.#end]);
    if (!this.isCut) return decodeText(kept);
    const [start, end] = [this.#start, this.#end].map((bytes) => decodeAs(encodingOf(kept), bytes));
    const note = `[The output has ${this.#length} bytes. Its middle is left out here: print less, or write it to a file and read that.]`;
    // Whole lines, where there are any.
    return `${start?.replace(/[^\n]*$/, "") || start}${note}\n${end?.replace(/^[^\n]*\n/, "")}`;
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
