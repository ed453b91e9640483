/** How long a turn has worked. Timestamps are the agent's; the `…Ms` moments are this window's clock. */
export type ExecutionTimer = Readonly<{
  turnId: string | null;
  status: "pending" | "running" | SettledStatus;
  expanded: boolean;
  startedAt: string | null;
  settledAt: string | null;
  durationMs: number | null;
  /** The time gathered before the current observation. */
  elapsedMs?: number;
  hasPaused?: boolean;
  /** Not set while paused or settled. */
  observedStartedAtMs?: number;
  observedEndedAtMs?: number;
}>;

type SettledStatus = "settled" | "failed" | "cancelled";

export const idleExecutionTimer: ExecutionTimer = {
  turnId: null,
  status: "pending",
  expanded: false,
  startedAt: null,
  settledAt: null,
  durationMs: null,
};

const NOTICEABLE_MS = 1000;

const running = { status: "running", expanded: true, settledAt: null, durationMs: null } as const;

export function getExecutionElapsedMs(timer: ExecutionTimer | null | undefined, nowMs: number): number | undefined {
  return timer ? (timer.durationMs ?? accumulatedMs(timer, nowMs)) : undefined;
}

export function isTicking(timer: ExecutionTimer): boolean {
  return timer.status === "running" && timer.observedStartedAtMs !== undefined;
}

/** The timer's word for how a turn or session ended. */
export function settledStatusOf(status: string): SettledStatus {
  if (status === "interrupted") return "cancelled";
  return status === "failed" ? "failed" : "settled";
}

export function startExecutionTimer(turnId: string | null, startedAt: string | null, now: number): ExecutionTimer {
  return { ...running, turnId, startedAt, elapsedMs: 0, hasPaused: false, observedStartedAtMs: now };
}

export function adoptExecutionTurn(
  timer: ExecutionTimer,
  turnId: string | null,
  startedAt: string | null,
): ExecutionTimer {
  return { ...timer, turnId, startedAt: timer.startedAt ?? startedAt };
}

export function resumeExecutionTimer(
  timer: ExecutionTimer,
  turnId: string,
  startedAt: string | null,
  now: number,
): ExecutionTimer {
  return {
    ...adoptExecutionTurn(timer, turnId, startedAt),
    ...running,
    elapsedMs: timer.elapsedMs ?? 0,
    observedStartedAtMs: isTicking(timer) ? timer.observedStartedAtMs : now,
    observedEndedAtMs: undefined,
  };
}

export function pauseExecutionTimer(timer: ExecutionTimer, now: number): ExecutionTimer {
  const elapsedMs = accumulatedMs(timer, now);
  if (timer.status !== "running" || elapsedMs === undefined) return timer;
  return { ...timer, elapsedMs, hasPaused: true, observedStartedAtMs: undefined };
}

/** A turn watched from start to end shows the agent's own span; one that waited for the user only the time it ran. */
export function settleExecutionTimer(
  timer: ExecutionTimer,
  turnId: string | null,
  endedAt: string,
  status: SettledStatus,
  now: number,
): ExecutionTimer {
  const stopped = stopExecutionTimer(timer, endedAt, status, now);
  if (timer.durationMs !== null) return stopped;
  const accumulated = accumulatedMs(timer, now);
  const span = timer.startedAt && endedAt ? spanMs(timer.startedAt, Date.parse(endedAt)) : undefined;
  const ranThrough = !timer.hasPaused && timer.observedStartedAtMs !== undefined;
  return {
    ...stopped,
    turnId: turnId || timer.turnId,
    settledAt: endedAt,
    durationMs: ranThrough && span ? span : (accumulated ?? span ?? null),
    elapsedMs: accumulated,
  };
}

/** Ends the observation without working out a duration. */
export function stopExecutionTimer(
  timer: ExecutionTimer,
  endedAt: string,
  status: SettledStatus,
  now: number,
): ExecutionTimer {
  const settledAt = timer.settledAt ?? endedAt;
  return { ...timer, status, expanded: false, settledAt, observedStartedAtMs: undefined, observedEndedAtMs: now };
}

/** Ends the timer by this window's clock alone, where no word of the agent's will. */
export function abortExecutionTimer(timer: ExecutionTimer, status: SettledStatus, now: number): ExecutionTimer {
  const settledAt = new Date(now).toISOString();
  const elapsedMs = accumulatedMs(timer, now);
  const durationMs = elapsedMs ?? timer.durationMs;
  return { ...stopExecutionTimer(timer, settledAt, status, now), settledAt, elapsedMs, durationMs };
}

/** The paused timer of a turn that was found waiting. */
export function restoreWaitingExecution(
  timer: ExecutionTimer,
  turnId: string,
  startedAt: string,
  now: number,
): ExecutionTimer {
  const known = timer.turnId === turnId ? timer : idleExecutionTimer;
  const elapsedMs = getExecutionElapsedMs(known, now) ?? 0;
  return { ...running, turnId, startedAt: known.startedAt ?? startedAt, elapsedMs, hasPaused: true };
}

/** The timer of a turn that was found running. */
export function restoreRunningExecution(
  timer: ExecutionTimer,
  turnId: string,
  startedAt: string,
  now: number,
): ExecutionTimer {
  const known = timer.turnId === turnId ? timer : idleExecutionTimer;
  return {
    ...startExecutionTimer(turnId, known.startedAt ?? startedAt, now),
    elapsedMs: accumulatedMs(known, now) ?? spanMs(startedAt, now),
    hasPaused: known.hasPaused ?? false,
  };
}

/** Counts what a turn that goes on after a Retry had worked before. */
export function withWorkSince(timer: ExecutionTimer, workingSince: string, now: number): ExecutionTimer {
  const elapsedMs = spanMs(workingSince, now);
  const isCounted = Math.abs(elapsedMs - (accumulatedMs(timer, now) ?? 0)) < NOTICEABLE_MS;
  return isCounted ? timer : { ...timer, elapsedMs, observedStartedAtMs: now };
}

function accumulatedMs({ elapsedMs, observedStartedAtMs }: ExecutionTimer, now: number): number | undefined {
  return observedStartedAtMs === undefined ? elapsedMs : (elapsedMs ?? 0) + Math.max(0, now - observedStartedAtMs);
}

/** 0 when either end isn't a time. */
function spanMs(startedAt: string, endMs: number): number {
  return Math.max(0, endMs - Date.parse(startedAt)) || 0;
}
