import { execFile } from "node:child_process";
import { openSync, readFileSync, readSync } from "node:fs";
import { uptime } from "node:os";
import { promisify } from "node:util";
import { systemErrorCode } from "@korvane/files";
import type { Platform } from "@korvane/shell";
import { delay } from "es-toolkit";

/** The unit of the times in /proc, fixed for every Linux program. */
const TICKS_PER_SECOND = 100;
const ZOMBIE = "Z".charCodeAt(0);
const QUIT_LIMIT_MS = 3000;
const POLL_MS = 50;

export interface ProcessOrigin {
  parentPid: number;
  /** Wall-clock milliseconds. */
  startedAt: number;
}

/** A process that has ended but whose parent hasn't collected it (a zombie) still takes signals; it counts as gone. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return systemErrorCode(error) === "EPERM";
  }
  return readProcStat(pid)?.state !== "Z";
}

/**
 * The same question for who asks it ten times a second all day. Of an open file in /proc a read tells the present state,
 * and fails once the process is gone.
 */
export function followProcess(pid: number): () => boolean {
  const start = Buffer.alloc(512);
  let file: number;
  try {
    file = openSync(`/proc/${pid}/stat`, "r");
  } catch {
    return () => isProcessAlive(pid);
  }
  return () => {
    try {
      const length = readSync(file, start, 0, start.length, 0);
      return start[start.lastIndexOf(")", length) + 2] !== ZOMBIE;
    } catch {
      return false;
    }
  };
}

export function forceKill(pid: number): void {
  sendSignal(pid, "SIGKILL");
}

function sendSignal(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It is gone already, or not ours to end.
  }
}

/** What a heartbeat tells of the processes that it names. */
interface Naming {
  mainPid: number;
  namedAt: number;
  platform: Platform;
}

/** Kills the children that a heartbeat named. */
export async function forceKillChildren(pids: number[], naming: Naming): Promise<void> {
  await Promise.all(pids.map(async (pid) => (await isStillNamed(pid, naming)) && forceKill(pid)));
}

/** Asks the browsers that a heartbeat named to quit, which lets them save their profiles, and kills those that won't. */
export async function endBrowsers(pids: number[], naming: Naming): Promise<void> {
  const ends = pids.map(async (pid) => {
    if (!(await isStillNamed(pid, naming))) return;
    sendSignal(pid, "SIGTERM");
    for (let waitedMs = 0; isProcessAlive(pid); waitedMs += POLL_MS) {
      if (waitedMs >= QUIT_LIMIT_MS) return forceKill(pid);
      await delay(POLL_MS);
    }
  });
  await Promise.all(ends);
}

/**
 * The heartbeat may be minutes old and a pid reused since, so a process is spared unless it still is a child of the main
 * process or was already running when the heartbeat was sent.
 */
async function isStillNamed(pid: number, { mainPid, namedAt, platform }: Naming): Promise<boolean> {
  const origin = await readProcessOrigin(pid, platform);
  return origin !== undefined && (origin.parentPid === mainPid || origin.startedAt <= namedAt);
}

/** Nothing when the process is gone or the system won't say. */
async function readProcessOrigin(pid: number, platform: Platform): Promise<ProcessOrigin | undefined> {
  if (platform === "linux") return readProcStat(pid);
  const windowsQuery = `Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}' | ForEach-Object { '{0} {1:o}' -f $_.ParentProcessId, $_.CreationDate }`;
  const [tool, args] =
    platform === "win32"
      ? ["powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", windowsQuery]]
      : ["/bin/ps", ["-o", "ppid=", "-o", "lstart=", "-p", String(pid)]];
  try {
    const options = { env: { ...process.env, LC_ALL: "C" }, timeout: 5000, windowsHide: true };
    const { stdout } = await promisify(execFile)(tool, args, options);
    const [parentPid, ...date] = stdout.trim().split(/\s+/);
    return { parentPid: Number(parentPid), startedAt: Date.parse(date.join(" ")) };
  } catch {
    return undefined;
  }
}

function readProcStat(pid: number): (ProcessOrigin & { state: string | undefined }) | undefined {
  try {
    const line = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The name before these fields is in brackets and may itself hold blanks and brackets.
    const fields = line.slice(line.lastIndexOf(")") + 2).split(" ");
    const ageSeconds = uptime() - Number(fields[19]) / TICKS_PER_SECOND;
    return { state: fields[0], parentPid: Number(fields[1]), startedAt: Date.now() - ageSeconds * 1000 };
  } catch {
    return undefined;
  }
}
