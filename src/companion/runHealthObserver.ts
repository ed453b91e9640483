/*
 * Feeds the parent's messages to a monitor and sends each resulting event to the journal, if a
 * path was given for one, and back to the parent. The regular looks have two tasks: they check for
 * silence and they notice when the parent is gone. Its absence or a "stop" message ends the
 * process.
 */
import type { ParentPort } from "@korvane/shell";
import { lookRegularly, ProcessHealthMonitor } from "./ProcessHealthMonitor.ts";
import { openProcessHealthJournal } from "./processHealthJournal.ts";
import { followProcess, isProcessAlive } from "./systemProcesses.ts";
import { readObserverAssignment } from "./watchdogLaunch.ts";
import { parseLifecycleMessage, parseWatchdogHeartbeat } from "./watchdogMessages.ts";

const PARENT_GONE_AFTER_MS = 1000;

/**
 * The whole life of the observer, a helper process of the main process. It never prompts and never kills: it journals
 * what it sees and tells the main process, which reads that once it runs again.
 */
export function runHealthObserver(parent: ParentPort | null, own: NodeJS.Process): void {
  const assignment = readObserverAssignment(own.env);
  // `exit` doesn't return, so both values are present from here on.
  if (!parent || !assignment) own.exit(0);
  const { parentPid, diagnosticsPath, staleAfterMs } = assignment;

  const journal = diagnosticsPath ? openProcessHealthJournal(diagnosticsPath, "utility") : undefined;
  const monitor = new ProcessHealthMonitor({
    pid: parentPid,
    observer: "utility",
    staleAfterMs: () => staleAfterMs,
    isProcessAlive,
    onEvent(event) {
      journal?.(event);
      parent.postMessage(event);
    },
  });

  const isParentAlive = followProcess(parentPid);
  let parentSeenAt = performance.now();
  const stopLooking = lookRegularly(() => {
    monitor.check();
    // Both signs must hold, since an orphaned process may be given another parent, which changes
    // `ppid`. One good look starts the count anew, so the parent must be missing for 1000 ms on
    // end.
    if (own.ppid === parentPid && isParentAlive()) parentSeenAt = performance.now();
    else if (performance.now() - parentSeenAt >= PARENT_GONE_AFTER_MS) end();
  });

  function end(): void {
    stopLooking();
    monitor.stop();
    own.exit(0);
  }

  parent.on("message", ({ data }) => {
    const heartbeat = parseWatchdogHeartbeat(data);
    if (heartbeat) return void monitor.receive(heartbeat);
    const lifecycle = parseLifecycleMessage(data);
    if (lifecycle?.type === "system-suspended") monitor.suspend();
    else if (lifecycle?.type === "system-resumed") monitor.resume(lifecycle.graceMs);
    else if (lifecycle?.type === "stop") end();
  });
  parent.start();
}
