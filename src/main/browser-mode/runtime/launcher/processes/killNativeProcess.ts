/*
 * Ends a browser in one of two ways. `killNativeProcess` takes its time: it asks, waits, and uses
 * force only on what is left, by process group on Linux, by a list of processes on macOS and by
 * taskkill's process tree on Windows. `forceKillNativeProcess` can't wait for anything, so it goes
 * straight to force. Both turn errors into log entries.
 */
import { errorName } from "#shared/errorName.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";
import type { KernelProcess } from "./KernelProcess.ts";
import type { ProfileProcesses } from "./ProfileProcesses.ts";
import { type SystemProcesses, signalNativeProcessGroup, taskkillArguments } from "./SystemProcesses.ts";

export interface BrowserToKill {
  /**
   * `waitForExit` tells whether the process has ended within the given time, and that decides on
   * Linux and Windows whether force follows.
   */
  process: Pick<KernelProcess, "pid" | "waitForExit">;
  profile: ProfileProcesses;
  system: SystemProcesses;
  log: RuntimeLog;
  now(): number;
}

/** Long enough for a slow machine to finish writing the profile, short enough for the deadline of quitting. */
const SIGTERM_WAIT_MS = 2500;
const TREE_CLOSE_WAIT_MS = 5000;
/**
 * On Linux a browser that survives everything is thus waited for 2500 + 2000 = 4500 ms.
 */
const FORCE_WAIT_MS = 2000;
const TASKKILL_MS = 5000;

/** For a browser that didn't quit when asked: first politely, then by force. Never fails; the caller looks at the process. */
export async function killNativeProcess(browser: BrowserToKill): Promise<void> {
  try {
    if (browser.system.platform === "win32") await killOnWindows(browser);
    else if (browser.system.platform === "darwin") await killOnMacOs(browser);
    else await killGroup(browser);
  } catch (error) {
    // The error thrown at the end of `killOnWindows` arrives here too, so it never gets to the
    // caller.
    browser.log("warn", "[browser-mode] failed to kill native browser process", { errorName: errorName(error) });
  }
}

/** Synchronous, and never fails. */
export function forceKillNativeProcess({ process: { pid }, profile, system, log }: BrowserToKill): void {
  // Each way has its own `try`, so that on Windows the kill by profile still runs when the one by
  // id has failed, for instance because that process is gone already.
  function attempt(way: string, kill: () => void): void {
    try {
      kill();
    } catch (error) {
      const details = { pid, profileDir: profile.profileDir, error };
      log("warn", `[browser-mode] failed to force kill native browser process${way}`, details);
    }
  }
  if (system.platform === "win32") {
    attempt(" by PID", () => system.runSync("taskkill", taskkillArguments(pid, { force: true }), TASKKILL_MS));
    attempt(" by profile", () => profile.forceKillOnWindows());
  } else {
    attempt("", () => signalNativeProcessGroup(system, pid, "SIGKILL"));
  }
}

async function killGroup({ process, system }: BrowserToKill): Promise<void> {
  // The signal goes to the whole group, so the browser's children in it get it as well.
  signalNativeProcessGroup(system, process.pid, "SIGTERM");
  if (await process.waitForExit(SIGTERM_WAIT_MS)) return;
  signalNativeProcessGroup(system, process.pid, "SIGKILL");
  await process.waitForExit(FORCE_WAIT_MS);
}

async function killOnMacOs({ process, profile, log }: BrowserToKill): Promise<void> {
  // The listing usually names the browser's own process again, which the set drops: 7 with a
  // listing of 7 and 8 gives 7 and 8. Without a listing its own id is still tried.
  const pids = [...new Set([process.pid, ...((await profile.resolveNativeBrowserPids()) ?? [])])];
  const polite = { candidateProcessCount: pids.length, signal: "SIGTERM" };
  log("log", "[browser-lifecycle] terminating native macOS process tree", polite);
  const left = await profile.terminate(pids, "SIGTERM");
  // If nothing is left, or it isn't known what is, no force follows.
  if (!left?.length) return;
  const forced = { candidateProcessCount: left.length, signal: "SIGKILL" };
  log("warn", "[browser-lifecycle] escalating native macOS process tree termination", forced);
  await profile.terminate(left, "SIGKILL");
}

async function killOnWindows({ process, system, log, now }: BrowserToKill): Promise<void> {
  // Taken before taskkill runs, so the logged durations include the time that the command itself
  // took.
  const startedAt = now();
  const taskkill = (force: boolean) => system.run("taskkill", taskkillArguments(process.pid, { force }), TASKKILL_MS);
  log("log", "[browser-lifecycle] requesting graceful Windows process-tree close");
  // A failure here isn't the end: whether the process exits within the wait is what counts.
  await taskkill(false).catch((error) => {
    const details = { errorName: errorName(error) };
    log("warn", "[browser-lifecycle] graceful Windows process-tree close was not confirmed", details);
  });
  if (await process.waitForExit(TREE_CLOSE_WAIT_MS)) {
    return log("log", "[browser-lifecycle] Windows process exited gracefully", { durationMs: now() - startedAt });
  }
  const gracefulWaitMs = TREE_CLOSE_WAIT_MS;
  log("warn", "[browser-lifecycle] escalating Windows process-tree close to force kill", { gracefulWaitMs });
  // Not caught here: if this fails, the wait and the result's log entry are skipped.
  await taskkill(true);
  const processExited = await process.waitForExit(FORCE_WAIT_MS);
  const details = { durationMs: now() - startedAt, forcedTermination: true, processExited };
  log(processExited ? "log" : "error", "[browser-lifecycle] Windows force-close result", details);
  if (!processExited) throw new Error("Native browser process did not exit after Windows force close");
}
