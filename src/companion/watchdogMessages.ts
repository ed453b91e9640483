import { anyFields, check, nonNegativeNumber, openRecord, positiveInteger, taggedBy } from "@korvane/protocol";
import * as z from "zod";

export const LOOPBACK_ADDRESS = "127.0.0.1";
/** The stage of a main process that has nothing left to do but end. The only one that watchers give a meaning. */
export const FINAL_EXIT_STAGE = "final-exit";
/** How long a machine that has just woken may take to send its next heartbeat. */
export const RESUME_GRACE_MS = 5000;

export const ThreadpoolProbeSnapshot = openRecord({
  state: z.enum(["not_started", "idle", "pending", "stalled"]),
  lastStartedAt: z.number().nullable(),
  lastCompletedAt: z.number().nullable(),
  pendingMs: nonNegativeNumber,
  lastStalledMs: z.number().nullable(),
});
export type ThreadpoolProbeSnapshot = z.infer<typeof ThreadpoolProbeSnapshot>;

export const WatchdogChildProcess = openRecord({ pid: positiveInteger, role: z.string() });
export type WatchdogChildProcess = z.infer<typeof WatchdogChildProcess>;

export const WatchdogHeartbeat = openRecord({
  type: z.literal("heartbeat"),
  sequence: positiveInteger,
  sentAt: z.number(),
  phase: z.string(),
  stage: z.string(),
  /** Only the detached watchdog is told. */
  shutdownReason: z.enum(["user", "update"]).nullable().optional(),
  childProcesses: z.array(WatchdogChildProcess),
  threadpoolProbe: ThreadpoolProbeSnapshot.optional(),
});
export type WatchdogHeartbeat = z.infer<typeof WatchdogHeartbeat>;
export type ShutdownReason = NonNullable<WatchdogHeartbeat["shutdownReason"]>;

const graceMs = z
  .number()
  .transform((given) => Math.min(Math.max(given, 0), RESUME_GRACE_MS))
  .catch(RESUME_GRACE_MS);

export const WatchdogLifecycleMessage = taggedBy("type", [
  openRecord({ type: z.literal("system-suspended") }),
  openRecord({ type: z.literal("system-resumed"), graceMs }),
  /** To the detached watchdog: the observer has seen the heartbeat with this sequence. */
  openRecord({ type: z.literal("main-responsive"), sequence: positiveInteger }),
  /** To the observer. */
  openRecord({ type: z.literal("stop") }),
]);
export type WatchdogLifecycleMessage = z.infer<typeof WatchdogLifecycleMessage>;

/** One UDP datagram to the detached watchdog holds one of these and the launch's token. */
export type WatchdogDatagram = { snapshot: WatchdogHeartbeat } | { lifecycle: WatchdogLifecycleMessage };

/** The one line that the detached watchdog writes to its standard output. */
export const WatchdogReadyLine = openRecord({ type: z.literal("ready"), port: positiveInteger.max(65_535) });
export type WatchdogReadyLine = z.infer<typeof WatchdogReadyLine>;

export function parseWatchdogHeartbeat(value: unknown): WatchdogHeartbeat | undefined {
  const heartbeat = check(WatchdogHeartbeat, value);
  return heartbeat.ok ? heartbeat.value : undefined;
}

export function parseLifecycleMessage(value: unknown): WatchdogLifecycleMessage | undefined {
  const message = check(WatchdogLifecycleMessage, value);
  return message.ok ? message.value : undefined;
}

/** The port, when the line is the ready line. */
export function parseReadyLine(line: string): number | undefined {
  const ready = check(WatchdogReadyLine, parseJson(line));
  return ready.ok ? ready.value.port : undefined;
}

const MAX_DATAGRAM_BYTES = 65_536;
const Envelope = openRecord({ token: z.string(), lifecycle: z.unknown().optional(), snapshot: z.unknown().optional() });

/** Nothing for what is foreign, oversized or malformed. */
export function parseDatagram(bytes: Buffer, senderAddress: string, token: string): WatchdogDatagram | undefined {
  if (senderAddress !== LOOPBACK_ADDRESS || bytes.length > MAX_DATAGRAM_BYTES) return undefined;
  const envelope = check(Envelope, parseJson(bytes.toString("utf8")));
  if (!envelope.ok || envelope.value.token !== token) return undefined;

  if (check(anyFields, envelope.value.lifecycle).ok) {
    const lifecycle = parseLifecycleMessage(envelope.value.lifecycle);
    return lifecycle && { lifecycle };
  }
  const snapshot = parseWatchdogHeartbeat(envelope.value.snapshot);
  return snapshot && { snapshot };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
