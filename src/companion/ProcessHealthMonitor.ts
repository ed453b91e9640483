/*
 * Keeps the last heartbeat with the time it was heard, and at each `check` compares that silence
 * with a threshold chosen by the heartbeat itself. Too long a silence from a living process opens
 * an incident and emits one event. A newer heartbeat or the peer's word closes it with another
 * event, while sleep drops it. Silence is measured on the receiver's clock, not by `sentAt`.
 * Nothing is judged unless the owner calls `check` regularly, which `lookRegularly` can do for it.
 */
import {
  FINAL_EXIT_STAGE,
  RESUME_GRACE_MS,
  type ThreadpoolProbeSnapshot,
  type WatchdogChildProcess,
  type WatchdogHeartbeat,
} from "./watchdogMessages.ts";

const FINAL_EXIT_STALE_AFTER_MS = 1500;
const CHECK_INTERVAL_MS = 100;

export type ObserverName = "detached" | "utility";

type Observation =
  | {
      type: "main-stage-changed";
      phase: string;
      previousPhase: string;
      previousStage: string;
      stage: string;
      /** How long the previous stage lasted. */
      elapsedMs: number;
      sequence: number;
      threadpoolProbe?: ThreadpoolProbeSnapshot;
    }
  | {
      type: "main-responsive";
      unresponsiveForMs: number;
      sequence: number;
      confirmedBy: "heartbeat" | "utility";
      peerSequence?: number;
    }
  | { type: "system-suspended"; sequence: number }
  | { type: "system-resumed"; sequence: number; graceMs: number }
  | ({
      type: "main-unresponsive";
      staleForMs: number;
      childProcesses: (WatchdogChildProcess & { state: "alive" | "exited" })[];
    } & Pick<WatchdogHeartbeat, "sequence" | "phase" | "stage" | "shutdownReason" | "threadpoolProbe">);

export type ProcessHealthEvent = Observation & { observer: ObserverName; pid: number };
export type StallIncident = Extract<ProcessHealthEvent, { type: "main-unresponsive" }>;

export interface ProcessHealthMonitorOptions {
  /** The watched main process. */
  pid: number;
  observer: ObserverName;
  /** The silence that counts as a stall after this heartbeat. At the final exit it is always shorter. */
  staleAfterMs(last: WatchdogHeartbeat): number;
  isProcessAlive(pid: number): boolean;
  onEvent(event: ProcessHealthEvent): void;
  /** A monotonic clock. */
  now?: () => number;
}

/** Judges the main process by its heartbeats: one incident for each stall, and none while the machine sleeps. */
export class ProcessHealthMonitor {
  private last: { heartbeat: WatchdogHeartbeat; heardAt: number; stageStartedAt: number } | undefined;
  /**
   * Carries the sequence of the heartbeat it followed, not a number of its own. Two stalls can
   * therefore share one, if the peer's word ended the first and no heartbeat came between them.
   */
  private incident: { openedAt: number; sequence: number } | undefined;
  private suspended = false;
  private stopped = false;
  private graceEndsAt = 0;
  private lastPeerSequence = 0;

  constructor(private readonly options: ProcessHealthMonitorOptions) {}

  get latestHeartbeat(): WatchdogHeartbeat | undefined {
    return this.last?.heartbeat;
  }

  /** False for one that is no newer than the last. */
  receive(heartbeat: WatchdogHeartbeat): boolean {
    if (this.stopped || heartbeat.sequence <= this.sequence) return false;
    const now = this.now();
    const previous = this.last;
    this.last = { heartbeat, heardAt: now, stageStartedAt: previous?.stageStartedAt ?? now };
    // Ends the grace after waking at once: a process that speaks needs no more time.
    this.graceEndsAt = 0;

    const { phase, stage, sequence, threadpoolProbe } = heartbeat;
    if (previous && (previous.heartbeat.phase !== phase || previous.heartbeat.stage !== stage)) {
      // Repeats of a stage keep its start time. A stage first heard at 1000, repeated at 1500 and
      // replaced at 1800 has lasted 800 ms.
      this.last.stageStartedAt = now;
      this.emit({
        type: "main-stage-changed",
        phase,
        previousPhase: previous.heartbeat.phase,
        previousStage: previous.heartbeat.stage,
        stage,
        elapsedMs: now - previous.stageStartedAt,
        sequence,
        threadpoolProbe,
      });
    }
    this.closeIncident({ confirmedBy: "heartbeat" });
    return true;
  }

  /** The other observer's word that the main process answers again, in case our own heartbeats got lost. */
  confirmResponsiveFromPeer(peerSequence: number): boolean {
    // The number is compared only with earlier ones from the peer, not with our heartbeats. Word
    // that arrives twice or out of order can't restart the clocks.
    if (this.stopped || this.suspended || !this.last || peerSequence <= this.lastPeerSequence) return false;
    this.lastPeerSequence = peerSequence;
    this.restartClocks();
    this.closeIncident({ confirmedBy: "utility", peerSequence });
    return true;
  }

  suspend(): void {
    if (this.stopped || this.suspended) return;
    this.suspended = true;
    // No "main-responsive" is emitted for it; listeners have to take the suspension as the end of
    // the stall.
    this.incident = undefined;
    this.emit({ type: "system-suspended", sequence: this.sequence });
  }

  /**
   * Needs no `suspend` before it. Silence counts anew from here too, so without a heartbeat the
   * first verdict waits for the longer of grace and threshold: 5000 ms for a grace of 5000 and a
   * threshold of 2000.
   */
  resume(graceMs = RESUME_GRACE_MS): void {
    if (this.stopped) return;
    this.suspended = false;
    this.incident = undefined;
    this.restartClocks();
    this.graceEndsAt = this.now() + graceMs;
    this.emit({ type: "system-resumed", sequence: this.sequence, graceMs });
  }

  check(): void {
    const { pid, isProcessAlive, staleAfterMs } = this.options;
    const now = this.now();
    // An open incident blocks further checks, which keeps each stall to one event.
    if (this.stopped || this.suspended || this.incident || !this.last || now < this.graceEndsAt) return;
    const { heartbeat, heardAt } = this.last;
    const threshold = heartbeat.stage === FINAL_EXIT_STAGE ? FINAL_EXIT_STALE_AFTER_MS : staleAfterMs(heartbeat);
    // A dead process is silent too, but that is an exit and not a stall, so it is left to the
    // owner.
    if (now - heardAt < threshold || !isProcessAlive(pid)) return;

    const { sequence, phase, stage, shutdownReason, threadpoolProbe, childProcesses } = heartbeat;
    // Opened before the event goes out, so that a listener asking `isIncidentCurrent` at once gets
    // true.
    this.incident = { openedAt: now, sequence };
    this.emit({
      type: "main-unresponsive",
      staleForMs: now - heardAt,
      sequence,
      phase,
      stage,
      shutdownReason,
      threadpoolProbe,
      childProcesses: childProcesses.map((child) => ({
        ...child,
        state: isProcessAlive(child.pid) ? "alive" : "exited",
      })),
    });
  }

  isIncidentCurrent(sequence: number): boolean {
    return !this.stopped && this.incident?.sequence === sequence;
  }

  stop(): void {
    this.stopped = true;
  }

  /**
   * It is 0 before the first heartbeat, so `receive` refuses a sequence below 1.
   */
  private get sequence(): number {
    return this.last?.heartbeat.sequence ?? 0;
  }

  private now(): number {
    return this.options.now?.() ?? Math.round(performance.now());
  }

  private restartClocks(): void {
    const now = this.now();
    // The start of the stage moves as well, so the next `elapsedMs` doesn't include the time
    // asleep.
    if (this.last) this.last = { ...this.last, heardAt: now, stageStartedAt: now };
  }

  private closeIncident(confirmation: { confirmedBy: "heartbeat" | "utility"; peerSequence?: number }): void {
    if (!this.incident) return;
    // Counts from the verdict, not from the last heartbeat: heard at 0, judged at 2000 and
    // answered at 5000 gives 3000.
    const unresponsiveForMs = this.now() - this.incident.openedAt;
    this.incident = undefined;
    this.emit({ type: "main-responsive", unresponsiveForMs, sequence: this.sequence, ...confirmation });
  }

  private emit(observation: Observation): void {
    const { observer, pid, onEvent } = this.options;
    onEvent(Object.assign({ type: observation.type, observer, pid }, observation));
  }
}

/**
 * Calls `look` ten times a second until the returned function is called. Each call comes after the messages that have
 * arrived meanwhile were read: a watcher that was itself kept waiting must not blame the main process.
 */
export function lookRegularly(look: () => void): () => void {
  let due: NodeJS.Immediate | undefined;
  const timer = setInterval(() => {
    due = setImmediate(look);
  }, CHECK_INTERVAL_MS);
  return () => {
    clearInterval(timer);
    // A look may already be queued when the timer stops; without this it would still run once.
    clearImmediate(due);
  };
}
