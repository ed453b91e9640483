import { readdirSync, readFileSync } from "node:fs";

/** Places in what /proc/PID/stat says after the program's name. */
const START_TIME = 19;
const START_STACK = 25;

/** Environment and command line of each process that the last look has found. */
let texts = new Map<string, string>();

/**
 * The living processes whose environment or command line holds `mark`, and all their descendants. Detached ones have
 * lost their parent but not their environment; helpers and browsers have another environment but still their parent.
 */
export function processFamily(mark: string): number[] {
  const parents = new Map<number, number>();
  const family = new Set<number>();
  const known = texts;
  texts = new Map();
  for (const pid of readdirSync("/proc").map(Number).filter(Boolean)) {
    // What its main thread says of itself: the process's own file first sums up all threads.
    const stat = read(pid, `task/${pid}/stat`).split(") ").at(-1)?.split(" ") ?? [];
    const [state, parent] = stat;
    if (!state || state === "Z" || pid === process.pid) continue;
    parents.set(pid, Number(parent));
    // Reading both takes most of a look. They stay until the process runs another program, which gets another stack.
    const key = [pid, stat[START_TIME], stat[START_STACK]].join();
    const text = known.get(key) ?? read(pid, "environ") + read(pid, "cmdline");
    texts.set(key, text);
    if (text.includes(mark)) family.add(pid);
  }
  for (const member of family) {
    for (const [pid, parent] of parents) if (parent === member) family.add(pid);
  }
  return [...family];
}

/** One whose main thread has ended still holds its ports and files until the last of the others has. */
export function isAlive(pid: number): boolean {
  const isRunning = (file: string) => /\) [^ZX] /.test(read(pid, file));
  return isRunning("stat") || threadsOf(pid).some((thread) => isRunning(`task/${thread}/stat`));
}

export function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended by itself.
  }
}

function threadsOf(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`);
  } catch {
    return [];
  }
}

function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    // It has just ended, or is another user's.
    return "";
  }
}
