const TIMED_KEYS = {
  processing: "message.processing",
  reasoning: "message.reasoning.active",
  "reasoning-complete": "message.reasoning.completed",
  completed: "message.completed",
  failed: "message.executionFailed",
  cancelled: "message.cancelled",
} as const;

const UNTIMED_KEYS = {
  planning: "message.planning",
  waiting: "message.waitingConfirmation",
  "connection-recovering": "message.connectionRecovering",
} as const;

export type ExecutionStatusKind = keyof typeof TIMED_KEYS | keyof typeof UNTIMED_KEYS;

/** `key` is in the namespace "chat". Where no duration is known, a timed key has a twin that ends in "NoDuration". */
export type ExecutionStatusLabel =
  | { key: (typeof TIMED_KEYS)[keyof typeof TIMED_KEYS]; durationMs: number | undefined }
  | { key: (typeof UNTIMED_KEYS)[keyof typeof UNTIMED_KEYS] };

export function getExecutionStatusLabel(status: {
  kind: ExecutionStatusKind;
  elapsedMs?: number;
}): ExecutionStatusLabel {
  const { kind, elapsedMs } = status;
  if (kind === "planning" || kind === "waiting" || kind === "connection-recovering") return { key: UNTIMED_KEYS[kind] };
  return { key: TIMED_KEYS[kind], durationMs: elapsedMs };
}

/** "45s", "1m 5s", "1d 3m"; never less than a second. */
export function formatElapsedDuration(milliseconds: number): string {
  const seconds = Math.max(1, Math.floor(milliseconds / 1000) || 0);
  const amounts = { d: seconds / 86_400, h: (seconds % 86_400) / 3600, m: (seconds % 3600) / 60, s: seconds % 60 };
  return Object.entries(amounts)
    .filter(([, amount]) => amount >= 1)
    .map(([unit, amount]) => `${Math.floor(amount)}${unit}`)
    .join(" ");
}
