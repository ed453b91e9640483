/*
 * Forks the agent, follows its output and messages, and decides at each exit whether it was meant.
 * `spawn` leads to `supervise`, whose exit listener leads to `handleExit`; a crash goes on to
 * `handleCrash`, which sets a timer for the next `spawn` or ends in "degraded". A refused fork
 * joins that path as a crash. State listeners hear of a change before gateway listeners get the
 * matching event.
 */
import type { Readable } from "node:stream";
import type { ShutdownMessage } from "@korvane/protocol";
import type { HelperProcess, Processes } from "@korvane/shell";
import type { AgentGatewayEvent } from "#shared/agent/agentStates.ts";
import { backoffMs } from "#shared/backoffMs.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { OutputTail } from "./OutputTail.ts";

export const AGENT_SERVICE_NAME = "korvane-agent";

const CRASH_WINDOW_MS = 60_000;
/**
 * Five crashes within the window are still restarted; the sixth is not.
 */
const MAX_CRASHES_IN_WINDOW = 5;
const RESTART_BACKOFF = { baseMs: 1000, capMs: 16_000 };
/**
 * An agent that has run this long has its next delay start again at the base. The crashes in the
 * window still count.
 */
const STABLE_AFTER_MS = 30_000;
const KILL_AFTER_SHUTDOWN_MS = 5000;
/** 1 is the agent's own word for "I can't start": another try would end the same way. */
const DELIBERATE_EXIT_CODES = [0, 1];
/** What the shell reports for a helper that never came to life. */
const LAUNCH_FAILED_EXIT_CODE = 127;

export type AgentSupervisorState =
  | { state: "running"; pid: number; attempt: number }
  | { state: "stopping" }
  | { state: "stopped"; exitCode: number | null; graceful: boolean }
  | { state: "degraded"; reason: "restart-limit-exceeded"; crashCountInWindow: number };

export interface AgentSupervisorOptions {
  processes: Pick<Processes, "fork">;
  entryPath: string;
  env: Record<string, string>;
  /** Sees each new process before anyone else does. */
  onProcess?(child: HelperProcess): void;
  log: Logger;
  now(): number;
}

/** Keeps one agent process alive: restarts it after a crash, ever more slowly, and gives up on one that keeps crashing. */
export class AgentSupervisor {
  private state: AgentSupervisorState["state"] = "stopped";
  private child: HelperProcess | null = null;
  /**
   * Set just before the kill and read at the exit; each spawn clears it for the new process.
   */
  private wasKilledAsUnhealthy = false;
  /**
   * Counts every fork, refused ones included, and is never reset.
   */
  private attempt = 0;
  private spawnedAt = 0;
  private crashTimestamps: number[] = [];
  private backoffStep = 0;
  private recoveryTimer: NodeJS.Timeout | undefined;
  private backoffTimer: NodeJS.Timeout | undefined;
  private readonly stdoutTail = new OutputTail();
  private readonly stderrTail = new OutputTail();
  /**
   * Must stand above the listener sets, which receive it while the fields are being initialised in
   * order.
   */
  private readonly logListenerError = (error: unknown) =>
    this.options.log.error("[supervisor] listener failed:", error);
  private readonly messageListeners = new ListenerSet<[unknown]>(this.logListenerError);
  private readonly stateListeners = new ListenerSet<[AgentSupervisorState]>(this.logListenerError);
  private readonly gatewayListeners = new ListenerSet<[AgentGatewayEvent]>(this.logListenerError);

  constructor(private readonly options: AgentSupervisorOptions) {}

  /**
   * Also allowed while a restart is pending: `spawn` cancels that timer, so there won't be two
   * processes. Only a start out of "degraded" wipes the record of crashes.
   */
  start(): void {
    if (this.state === "running" || this.state === "stopping") {
      throw new Error(`AgentSupervisor.start() invalid state: ${this.state}`);
    }
    if (this.state === "degraded") {
      this.crashTimestamps = [];
      this.backoffStep = 0;
    }
    this.spawn();
  }

  /** Asks the agent to end, kills it when it doesn't, and resolves once it is gone. */
  async shutdown(reason?: string): Promise<void> {
    // Between a crash and its restart there is no child, and cancelling this timer is all that a
    // shutdown has to do.
    clearTimeout(this.backoffTimer);
    clearTimeout(this.recoveryTimer);
    const { child } = this;
    if (!child) return;
    // Listens before asking, so that a quick exit isn't missed. `handleExit` was registered
    // earlier and has set the state to "stopped" by the time this resolves.
    const exited = new Promise((resolve) => child.on("exit", resolve));
    if (this.state === "running") {
      // Must come before the state turns to "stopping", since `send` reaches only a running agent.
      // A second call finds "stopping" and merely waits for the same exit.
      this.send({ type: "shutdown", ...(reason && { reason }) } satisfies ShutdownMessage);
      const killTimer = setTimeout(() => child.kill(), KILL_AFTER_SHUTDOWN_MS);
      child.on("exit", () => clearTimeout(killTimer));
      this.setState({ state: "stopping" });
    }
    await exited;
  }

  /** A message for an agent that isn't running is lost. */
  send(message: unknown): void {
    try {
      this.getCurrentProcess()?.postMessage(message);
    } catch (error) {
      this.options.log.error("[supervisor] send failed:", error);
    }
  }

  /** The exit that follows is a crash, whatever its code: some systems report a kill as 1. */
  killUnhealthy(reason: string): void {
    const child = this.getCurrentProcess();
    // An agent that is already being stopped is left alone; the shutdown has a kill timer of its
    // own.
    if (!child) return;
    this.options.log.warn(`[supervisor] killing unhealthy agent (${reason})`);
    // Set before the kill, because `handleExit` needs it to tell a killed agent's code 1 from a
    // deliberate one.
    this.wasKilledAsUnhealthy = true;
    this.gatewayListeners.emit({ type: "unhealthy-kill", reason, ts: this.options.now() });
    child.kill();
  }

  onMessage(listener: (message: unknown) => void): () => void {
    return this.messageListeners.add(listener);
  }

  onState(listener: (state: AgentSupervisorState) => void): () => void {
    return this.stateListeners.add(listener);
  }

  onGatewayEvent(listener: (event: AgentGatewayEvent) => void): () => void {
    return this.gatewayListeners.add(listener);
  }

  getState(): AgentSupervisorState["state"] {
    return this.state;
  }

  getCurrentPid(): number | null {
    // Unlike `getCurrentProcess`, this still answers while the agent is being stopped.
    return this.child?.pid ?? null;
  }

  /** Null also while the process is being stopped. */
  getCurrentProcess(): HelperProcess | null {
    return this.state === "running" ? this.child : null;
  }

  getSpawnedAt(): number {
    return this.spawnedAt;
  }

  getProcessDiagnostics(): { stdoutTail: string[]; stderrTail: string[] } {
    // The output outlives its process until the next spawn, so a crash can be reported with it.
    return { stdoutTail: this.stdoutTail.snapshot(), stderrTail: this.stderrTail.snapshot() };
  }

  private spawn(): void {
    clearTimeout(this.backoffTimer);
    this.attempt += 1;
    // Taken before the fork, so the time until "ready" includes the launch.
    this.spawnedAt = this.options.now();
    this.wasKilledAsUnhealthy = false;
    this.stdoutTail.clear();
    this.stderrTail.clear();
    const child = this.fork();
    // A refused fork waits and counts like a crash, so it can end in "degraded" too.
    if (child) this.supervise(child);
    else this.handleCrash(LAUNCH_FAILED_EXIT_CODE);
  }

  /** A system that is out of memory refuses the fork; that must not end the main process. */
  private fork(): HelperProcess | null {
    const { processes, entryPath, env, log } = this.options;
    try {
      return processes.fork(entryPath, { serviceName: AGENT_SERVICE_NAME, env, output: "pipe" });
    } catch (error) {
      log.error("[supervisor] fork failed:", error);
      return null;
    }
  }

  private supervise(child: HelperProcess): void {
    const { onProcess, log, now } = this.options;
    this.child = child;
    onProcess?.(child);
    this.follow("stdout", child.stdout, this.stdoutTail, (text) => log.info("[agent]", text));
    this.follow("stderr", child.stderr, this.stderrTail, (text) => log.warn("[agent:stderr]", text));
    child.on("message", (message) => this.messageListeners.emit(message));
    child.on("exit", (exitCode) => this.handleExit(exitCode));
    // An exit or a shutdown clears this timer, so it fires only for a process that lasted the full
    // 30 seconds.
    this.recoveryTimer = setTimeout(() => {
      this.backoffStep = 0;
      this.gatewayListeners.emit({ type: "stabilized", ts: now() });
    }, STABLE_AFTER_MS);

    const started = { pid: child.pid ?? -1, attempt: this.attempt };
    // Comes after the child's listeners are in place, so whoever hears of "running" can send to
    // the agent and miss no reply.
    this.setState({ state: "running", ...started });
    this.gatewayListeners.emit({ type: "spawned", ...started, ts: this.spawnedAt });
  }

  private follow(name: string, stream: Readable | null, tail: OutputTail, logText: (text: string) => void): void {
    // A stream error without a listener would be thrown in the main process.
    stream?.on("error", (error) => this.options.log.warn(`[supervisor] agent ${name} stream error:`, error));
    // The decoder holds back a character cut between two chunks until the rest arrives.
    stream?.setEncoding("utf8").on("data", (chunk: string) => {
      // The tail gets the chunk untouched, as it needs the line breaks that the log leaves out.
      tail.append(chunk);
      logText(chunk.trimEnd());
    });
  }

  private handleExit(exitCode: number): void {
    clearTimeout(this.recoveryTimer);
    // Cleared before the listeners run, so that a shutdown from one of them doesn't wait for an
    // exit that has already happened.
    this.child = null;
    // Code 1 is deliberate from an agent left to itself, but a crash after `killUnhealthy`; 137 is
    // a crash in any case.
    const wasDeliberate = DELIBERATE_EXIT_CODES.includes(exitCode) && !this.wasKilledAsUnhealthy;
    if (this.state === "stopping" || wasDeliberate) {
      this.setState({ state: "stopped", exitCode, graceful: true });
      this.gatewayListeners.emit({ type: "graceful-exit", exitCode, ts: this.options.now() });
    } else {
      this.handleCrash(exitCode);
    }
  }

  private handleCrash(exitCode: number): void {
    const ts = this.options.now();
    // Drops crashes that are 60 s old or older, then adds this one. With crashes at 0, 31 and 62
    // s, the third counts as 2.
    this.crashTimestamps = [...this.crashTimestamps.filter((crashedAt) => ts - crashedAt < CRASH_WINDOW_MS), ts];
    const crashCount = this.crashTimestamps.length;
    if (crashCount > MAX_CRASHES_IN_WINDOW) {
      const reason = "restart-limit-exceeded";
      this.setState({ state: "degraded", reason, crashCountInWindow: crashCount });
      this.gatewayListeners.emit({ type: "degraded", reason, crashCount, ts });
      // No timer is set, so only a call of `start` leads out of "degraded".
      return;
    }
    // The step is raised after use: the first crash waits 1000 ms, the next 2000, up to the cap of
    // 16,000.
    const delayMs = backoffMs(this.backoffStep++, RESTART_BACKOFF);
    // Set before anyone hears of the crash, so that a listener's `shutdown` cancels it.
    this.backoffTimer = setTimeout(() => this.spawn(), delayMs);
    this.setState({ state: "stopped", exitCode, graceful: false });
    this.gatewayListeners.emit({ type: "crashed", exitCode, ts });
    // Announces the number that the coming spawn will carry.
    this.gatewayListeners.emit({ type: "backoff-scheduled", delayMs, attempt: this.attempt + 1, ts });
  }

  private setState(event: AgentSupervisorState): void {
    // Assigned before the listeners are called, so that `getState` agrees with what they are told.
    this.state = event.state;
    this.stateListeners.emit(event);
  }
}
