import {
  acceptedBy,
  listOf,
  maybe,
  nonNegativeNumber,
  number,
  oneOf,
  orNull,
  positiveInteger,
  positiveIntegerUpTo,
  record,
  text,
} from "./smallChecks.ts";

export const LOOPBACK_ADDRESS = "127.0.0.1";
/** The stage of a main process that has nothing left to do but end. The only one that watchers give a meaning. */
export const FINAL_EXIT_STAGE = "final-exit";
/** How long a machine that has just woken may take to send its next heartbeat. */
export const RESUME_GRACE_MS = 5000;

export interface ThreadpoolProbeSnapshot {
  state: "not_started" | "idle" | "pending" | "stalled";
  lastStartedAt: number | null;
  lastCompletedAt: number | null;
  pendingMs: number;
  lastStalledMs: number | null;
}

export interface WatchdogChildProcess {
  pid: number;
  role: string;
}

export type ShutdownReason = "user" | "update";

export interface WatchdogHeartbeat {
  type: "heartbeat";
  sequence: number;
  sentAt: number;
  phase: string;
  stage: string;
  /** Only the detached watchdog is told. */
  shutdownReason?: ShutdownReason | null | undefined;
  childProcesses: WatchdogChildProcess[];
  threadpoolProbe?: ThreadpoolProbeSnapshot | undefined;
}

export type WatchdogLifecycleMessage =
  | { type: "system-suspended" }
  | { type: "system-resumed"; graceMs: number }
  /** To the detached watchdog: the observer has seen the heartbeat with this sequence. */
  | { type: "main-responsive"; sequence: number }
  /** To the observer. */
  | { type: "stop" };

/** One UDP datagram to the detached watchdog holds one of these and the launch's token. */
export type WatchdogDatagram = { snapshot: WatchdogHeartbeat } | { lifecycle: WatchdogLifecycleMessage };

/** The one line that the detached watchdog writes to its standard output. */
export interface WatchdogReadyLine {
  type: "ready";
  port: number;
}

const heartbeat = record<WatchdogHeartbeat>({
  type: oneOf("heartbeat"),
  sequence: positiveInteger,
  sentAt: number,
  phase: text,
  stage: text,
  shutdownReason: maybe(orNull(oneOf("user", "update"))),
  childProcesses: listOf(record<WatchdogChildProcess>({ pid: positiveInteger, role: text })),
  threadpoolProbe: maybe(
    record<ThreadpoolProbeSnapshot>({
      state: oneOf("not_started", "idle", "pending", "stalled"),
      lastStartedAt: orNull(number),
      lastCompletedAt: orNull(number),
      pendingMs: nonNegativeNumber,
      lastStalledMs: orNull(number),
    }),
  ),
});

const lifecycleMessages = {
  "system-suspended": record({ type: oneOf("system-suspended") }),
  "system-resumed": record({ type: oneOf("system-resumed"), graceMs }),
  "main-responsive": record({ type: oneOf("main-responsive"), sequence: positiveInteger }),
  stop: record({ type: oneOf("stop") }),
} satisfies Record<WatchdogLifecycleMessage["type"], unknown>;
const lifecycleType = record({ type: oneOf("system-suspended", "system-resumed", "main-responsive", "stop") });

const readyLine = record<WatchdogReadyLine>({ type: oneOf("ready"), port: positiveIntegerUpTo(65_535) });

export function parseWatchdogHeartbeat(value: unknown): WatchdogHeartbeat | undefined {
  return acceptedBy(heartbeat, value);
}

export function parseLifecycleMessage(value: unknown): WatchdogLifecycleMessage | undefined {
  return acceptedBy((given) => lifecycleMessages[lifecycleType(given).type](given), value);
}

/** The port, when the line is the ready line. */
export function parseReadyLine(line: string): number | undefined {
  return acceptedBy(readyLine, parseJson(line))?.port;
}

const MAX_DATAGRAM_BYTES = 65_536;

/** Nothing for what is foreign, oversized or malformed. */
export function parseDatagram(bytes: Buffer, senderAddress: string, token: string): WatchdogDatagram | undefined {
  if (senderAddress !== LOOPBACK_ADDRESS || bytes.length > MAX_DATAGRAM_BYTES) return undefined;
  const envelope = Object(parseJson(bytes.toString("utf8")));
  if (envelope.token !== token) return undefined;

  if (isFields(envelope.lifecycle)) {
    const lifecycle = parseLifecycleMessage(envelope.lifecycle);
    return lifecycle && { lifecycle };
  }
  const snapshot = parseWatchdogHeartbeat(envelope.snapshot);
  return snapshot && { snapshot };
}

/** Anything odd counts as the longest grace: a machine that has just woken must not be taken for a hung one. */
function graceMs(given: unknown): number {
  const ms = acceptedBy(number, given) ?? RESUME_GRACE_MS;
  return Math.min(Math.max(ms, 0), RESUME_GRACE_MS);
}

function isFields(value: unknown): boolean {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
