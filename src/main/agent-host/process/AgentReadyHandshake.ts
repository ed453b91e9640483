/*
 * Follows the supervisor's states and messages to learn when a started agent is ready and where it
 * listens for HTTP. Each state change wipes what was known of the process before, and "running"
 * starts a timer that only "ready" or another state change stops. The listener may be announced
 * before or after "ready": it is kept either way, but passed on only in the second case.
 */
import { check, HttpListenerMessage, ReadyMessage } from "@korvane/protocol";
import type { AgentHttpConfig } from "#shared/agent/agentStates.ts";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { AgentSupervisor, AgentSupervisorState } from "./AgentSupervisor.ts";
import { AGENT_LIFECYCLE } from "./reportAgentLifecycle.ts";

const READY_TIMEOUT_MS = 30_000;

export interface AgentStart {
  pid: number;
  readyAfterMs: number;
}

export interface AgentReadyHandshakeOptions {
  supervisor: AgentSupervisor;
  httpToken: string;
  /**
   * An error thrown in here is logged and reported, and the agent runs on.
   */
  onAgentReady(start: AgentStart): void;
  /** Only for a listener announced after "ready"; an earlier one is in `getHttpConfig()` by then. */
  onHttpConfig(config: AgentHttpConfig): void;
  log: Logger;
  reporter: FailureReporter;
  now(): number;
}

/** Waits after every start for the agent's "ready", kills an agent that never says it, and notes its HTTP listener. */
export class AgentReadyHandshake {
  private readyTimer: NodeJS.Timeout | undefined;
  private latestHttpConfig: AgentHttpConfig | null = null;
  private readyFired = false;
  private readonly subscriptions: (() => void)[];

  constructor(private readonly options: AgentReadyHandshakeOptions) {
    this.subscriptions = [
      options.supervisor.onState((state) => this.followState(state)),
      options.supervisor.onMessage((message) => this.receive(message)),
    ];
  }

  getHttpConfig(): AgentHttpConfig | null {
    return this.latestHttpConfig;
  }

  /**
   * Clears the timer before unsubscribing, so that no agent is killed for being late after the
   * shutdown.
   */
  shutdown(): void {
    this.reset();
    for (const unsubscribe of this.subscriptions) unsubscribe();
  }

  private followState({ state }: AgentSupervisorState): void {
    this.reset();
    // An agent that exits earlier cancels this through the next state's `reset`, so its successor
    // gets the full 30 seconds.
    if (state === "running") this.readyTimer = setTimeout(() => this.giveUp(), READY_TIMEOUT_MS);
  }

  private reset(): void {
    clearTimeout(this.readyTimer);
    this.latestHttpConfig = null;
    this.readyFired = false;
  }

  private receive(message: unknown): void {
    if (check(ReadyMessage, message).ok) this.announceReady();
    const listener = check(HttpListenerMessage, message);
    if (!listener.ok) return;
    const { host, port } = listener.value;
    // The agent announces only host and port; the token is the one this side was given.
    this.latestHttpConfig = { host, port, token: this.options.httpToken };
    if (this.readyFired) this.options.onHttpConfig(this.latestHttpConfig);
  }

  private announceReady(): void {
    const { supervisor, onAgentReady, log, reporter, now } = this.options;
    clearTimeout(this.readyTimer);
    // Set before the callback, so that a listener announced from now on goes to `onHttpConfig`.
    this.readyFired = true;
    // -1 stands for a process without a pid. The time counts from just before the fork.
    const start = { pid: supervisor.getCurrentPid() ?? -1, readyAfterMs: now() - supervisor.getSpawnedAt() };
    try {
      onAgentReady(start);
    } catch (error) {
      log.error("[lifecycle] onAgentReady callback threw:", error);
      const code = "AGENT_READY_CALLBACK_FAILED";
      reporter.report(error, { ...AGENT_LIFECYCLE, stage: "ready_callback", code, context: start });
    }
  }

  private giveUp(): void {
    const { supervisor, log, reporter } = this.options;
    log.error(`[lifecycle] ready handshake timeout (${READY_TIMEOUT_MS}ms), killing agent`);
    reporter.report(new Error("Agent ready handshake timed out"), {
      ...AGENT_LIFECYCLE,
      stage: "ready_handshake",
      code: "AGENT_READY_TIMEOUT",
      kind: "state_failure",
      context: { timeoutMs: READY_TIMEOUT_MS, pid: supervisor.getCurrentPid() },
    });
    // The supervisor treats the exit that follows as a crash, so the agent is restarted after a
    // delay or ends up degraded.
    supervisor.killUnhealthy("ready-timeout");
  }
}
