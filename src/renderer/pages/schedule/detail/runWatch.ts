import type { CronTaskExecution } from "@korvane/protocol";
import { delay } from "es-toolkit";
import { create } from "zustand";
import { chatQueryKeys } from "../../../chat/runtime/queries/chatQueryKeys.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { refetchRunsOf, refreshRun } from "../service/scheduleCache.ts";

const POLL_MS = 3_000;
const LONGEST_WATCH_MS = 5 * 60_000;
const ENDED = ["success", "failed", "startup_failed", "skipped", "cancelled"];

/** The tasks whose run was started by hand and is still being followed, each with the way to stop that. */
const useRunWatchStore = create(() => new Map<string, AbortController>());

export const useIsWatched = (taskId: string) => useRunWatchStore((watches) => watches.has(taskId));

/** Starts a run, unless the task has one that is being followed, and follows it to its end. */
export async function runAndFollow(taskId: string, start: () => Promise<CronTaskExecution>): Promise<void> {
  if (useRunWatchStore.getState().has(taskId)) return;
  const watch = new AbortController();
  useRunWatchStore.setState((watches) => new Map(watches).set(taskId, watch), true);
  try {
    await follow(await start(), watch.signal);
  } catch {
    // The user has been told that it couldn't be started, or nobody is looking any more.
  }
  if (!watch.signal.aborted) stopWatching(taskId);
}

export function stopWatching(taskId: string): void {
  const watches = new Map(useRunWatchStore.getState());
  watches.get(taskId)?.abort();
  if (watches.delete(taskId)) useRunWatchStore.setState(watches, true);
}

async function follow(run: CronTaskExecution, signal: AbortSignal): Promise<void> {
  const end = Date.now() + LONGEST_WATCH_MS;
  let latest = run;
  let sessionId: string | null = null;
  for (;;) {
    if (latest.sessionId !== sessionId) void queryClient.invalidateQueries({ queryKey: chatQueryKeys.sessionLists });
    sessionId = latest.sessionId;
    if (ENDED.includes(latest.status)) return refetchRunsOf([run.taskId]);
    if (Date.now() >= end) return;
    await delay(POLL_MS, { signal });
    // One answer that fails to come is no reason to stop.
    latest = await refreshRun(run).catch(() => latest);
    signal.throwIfAborted();
  }
}
