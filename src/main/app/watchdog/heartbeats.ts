import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { WatchdogChildProcess, WatchdogHeartbeat } from "../../../companion/watchdogMessages.ts";

export const HEARTBEAT_INTERVAL_MS = 250;
/** The waits before a lost watcher is started again. */
export const RESTART_BACKOFF = { baseMs: 1000, capMs: 30_000 };

/** Where a heartbeat's content comes from; asked anew for each. */
export interface HeartbeatSource {
  getPhase(): "running" | "shutdown";
  getStage(): string;
  getChildProcesses(): { pid: number | undefined; role: string }[];
  getThreadpoolProbeSnapshot(): WatchdogHeartbeat["threadpoolProbe"];
}

/** Returns the function that makes one sender's next heartbeat. The count goes on when its receiver is replaced. */
export function countHeartbeats(source: HeartbeatSource, log: Logger): () => WatchdogHeartbeat {
  let sequence = 0;
  return () => ({
    type: "heartbeat",
    sequence: ++sequence,
    sentAt: Date.now(),
    phase: source.getPhase(),
    stage: source.getStage(),
    childProcesses: takeInventory(source, log),
    threadpoolProbe: source.getThreadpoolProbeSnapshot(),
  });
}

/** One bad entry would make a receiver drop the whole heartbeat, and the main process look stalled. */
function takeInventory(source: HeartbeatSource, log: Logger): WatchdogChildProcess[] {
  try {
    return source
      .getChildProcesses()
      .flatMap(({ pid = 0, role }) =>
        Number.isSafeInteger(pid) && pid > 0 && pid !== process.pid ? { pid, role } : [],
      );
  } catch (error) {
    log.warn("[health-watchdog] child process inventory failed", { errorName: errorName(error) });
    return [];
  }
}
