import { randomUUID } from "node:crypto";
import type {
  AppContext,
  ErrorReportIdentityMessage,
  SwitchContextInput,
  SwitchContextResult,
  UnloadContextInput,
  UnloadContextResult,
  UpdateTokenInput,
  UpdateTokenResult,
} from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import type { AgentHttpConfig } from "#shared/agent/agentStates.ts";
import type { AgentContextEvents } from "../auth/session/AgentContextKeeper.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";
import type { AgentTroubles } from "./AgentTroubles.ts";
import { announceStart } from "./context/announceStart.ts";
import { ContextReadiness, type ContextReadinessOptions, type ReadyAgentContext } from "./context/ContextReadiness.ts";
import { type AgentMessageRoutes, routeAgentMessage } from "./context/routeAgentMessage.ts";
import { type AgentEnvironmentSources, agentEnvironment } from "./environment/agentEnvironment.ts";
import type { HostSurroundings } from "./HostSurroundings.ts";
import { ListenerAnnouncer, type ListenerAnnouncerOptions } from "./ListenerAnnouncer.ts";
import { logFailureOf } from "./logFailureOf.ts";
import { RendererPortRegistry } from "./ports/RendererPortRegistry.ts";
import { AgentPulse } from "./process/AgentPulse.ts";
import { AgentReadyHandshake, type AgentStart } from "./process/AgentReadyHandshake.ts";
import { AgentSupervisor, type AgentSupervisorState } from "./process/AgentSupervisor.ts";
import { reportAgentLifecycle } from "./process/reportAgentLifecycle.ts";
import {
  handleAgentSupervisorRequest,
  type MainSupervisorIpcSurface,
} from "./requests/handleAgentSupervisorRequest.ts";
import { SupervisorClient } from "./requests/SupervisorClient.ts";

export interface AgentHostOptions
  extends AgentEnvironmentSources,
    Omit<ContextReadinessOptions, "client" | "onChange">,
    Pick<AgentMessageRoutes, "telemetry" | "onRawAgentMessage">,
    Pick<ListenerAnnouncerOptions, "sidecar"> {
  shell: Shell;
  entryPath: string;
  browserMode: Pick<BrowserMode, "attachBrowserBridgeListener"> & ListenerAnnouncerOptions["browserMode"];
  mainSupervisorIpcSurface: MainSupervisorIpcSurface;
  agentContext: AgentContextEvents;
  troubles: AgentTroubles;
}

type IdentityUpdate = Omit<ErrorReportIdentityMessage, "type">;

/** Forks the agent. A host serves until its `shutdown()` and never starts again. */
export function createAgentHost(options: AgentHostOptions): AgentHost {
  const host = new AgentHost(options);
  host.supervisor.start();
  return host;
}

/** The one object through which the rest of the main process reaches the agent. */
export class AgentHost {
  readonly supervisor: AgentSupervisor;
  private readonly client: SupervisorClient;
  private readonly readiness: ContextReadiness;
  private readonly ports: RendererPortRegistry;
  private readonly listener: ListenerAnnouncer;
  private readonly handshake: AgentReadyHandshake;
  private readonly pulse: AgentPulse;
  private readonly subscriptions: (() => void)[] = [];
  private identityUpdate: IdentityUpdate = { generation: 0, identity: null };
  private shuttingDown: Promise<void> | undefined;

  /** The pieces hear the supervisor in the order in which they are made. */
  constructor(private readonly options: AgentHostOptions) {
    const { shell, settings, env, entryPath, korvaneHome, testTag, browserMode, sidecar, troubles, telemetry } =
      options;
    const { getReadyContext, broadcast, log, reporter, companySwitchDiagnostics, now } = options;
    const surroundings: HostSurroundings = { getReadyContext, broadcast, log, reporter, companySwitchDiagnostics, now };
    const httpToken = randomUUID();
    const supervisor = new AgentSupervisor({
      processes: shell.processes,
      entryPath,
      env: agentEnvironment({ env, settings, shell, korvaneHome, testTag }, httpToken),
      onProcess: (child) => browserMode.attachBrowserBridgeListener(child),
      log,
      now,
    });
    this.supervisor = supervisor;
    this.client = new SupervisorClient(supervisor, { log, reporter });
    this.subscriptions.push(handleAgentSupervisorRequest(supervisor, options.mainSupervisorIpcSurface, log));
    this.readiness = new ContextReadiness({
      ...surroundings,
      client: this.client,
      contextLifecycleGenerationRef: options.contextLifecycleGenerationRef,
      onChange: (ready) => this.followReadiness(ready),
      onContextReady: options.onContextReady,
      onContextFailed: options.onContextFailed,
    });
    this.ports = new RendererPortRegistry({
      ...surroundings,
      shell,
      supervisor,
      getReady: () => this.readiness.current,
    });
    this.listener = new ListenerAnnouncer({ korvaneHome, browserMode, sidecar, getReadyContext, log });
    // These stay subscribed after the shutdown, to tell of the agent's end.
    supervisor.onState((state) => this.followProcess(state));
    reportAgentLifecycle(supervisor, surroundings);
    supervisor.onGatewayEvent(({ type }) => type === "unhealthy-kill" && troubles.noteSilence());
    this.handshake = new AgentReadyHandshake({
      supervisor,
      httpToken,
      onAgentReady: (start) => this.welcome(start),
      onHttpConfig: (config) => this.listener.announce(config),
      log,
      reporter,
      now,
    });
    this.pulse = new AgentPulse({
      getHttpConfig: () => this.getHttpConfig(),
      // What is known already says more.
      onSilent: () => troubles.current ?? troubles.noteSilence(),
      onAnswering: () => troubles.current?.kind === "unresponsive" && troubles.clear(),
    });
    const { readiness } = this;
    const { agentContext, onRawAgentMessage } = options;
    const routes = { ...surroundings, shell, readiness, agentContext, telemetry, onRawAgentMessage };
    this.subscriptions.push(supervisor.onMessage((message) => routeAgentMessage(message, routes)));
  }

  isContextReady(): boolean {
    return this.readiness.current !== null;
  }

  getContextReadiness(): { agentContext: AppContext | null; contextLifecycleGeneration: number } {
    const { current, generation } = this.readiness;
    return { agentContext: current?.agentContext ?? null, contextLifecycleGeneration: generation };
  }

  /** The session has committed a context. */
  confirmCommittedContext(): void {
    this.readiness.confirmCommittedContext();
  }

  getHttpConfig(): AgentHttpConfig | null {
    return this.handshake.getHttpConfig();
  }

  switchContext(params: SwitchContextInput): Promise<SwitchContextResult> {
    return this.client.switchContext(params);
  }

  unloadContext(params?: UnloadContextInput): Promise<UnloadContextResult> {
    return this.client.unloadContext(params);
  }

  /** The first token after a switch is what opens the context to the pages. */
  updateToken(params: UpdateTokenInput): Promise<UpdateTokenResult> {
    return this.readiness.updateToken(params);
  }

  syncStudioModel(modelRef: string | null): void {
    this.options.sidecar?.syncModel(modelRef);
  }

  syncErrorReportIdentity(update: IdentityUpdate): void {
    if (update.generation < this.identityUpdate.generation) return;
    this.identityUpdate = update;
    this.sendIdentity();
    this.options.sidecar?.syncErrorReportIdentity(update);
  }

  getHealthWatchdogProcesses(): { pid: number; role: string }[] {
    const pids = { agent: this.supervisor.getCurrentPid(), "langgraph-sidecar": this.options.sidecar?.getCurrentPid() };
    return Object.entries(pids).flatMap(([role, pid]) => (pid ? [{ pid, role }] : []));
  }

  /** Resolves when the agent is gone, for every caller. Never rejects. */
  shutdown(): Promise<void> {
    this.shuttingDown ??= this.stopInOrder();
    return this.shuttingDown;
  }

  private async stopInOrder(): Promise<void> {
    const { sidecar, troubles, log, reporter } = this.options;
    // This end is wanted, and nobody should be offered to undo it.
    troubles.clear();
    this.pulse.stop();
    this.ports.dispose();
    this.listener.removeDescriptor();
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.client.dispose();
    this.handshake.shutdown();
    await logFailureOf(() => sidecar?.shutdown(), log, "[agent-setup] sidecar shutdown failed:");
    try {
      await this.supervisor.shutdown("user-quit");
    } catch (error) {
      const code = "AGENT_SHUTDOWN_FAILED";
      reporter.report(error, { component: "agent", operation: "shutdown", stage: "supervisor_shutdown", code });
      log.error("[agent-setup] supervisor.shutdown failed:", error);
    }
  }

  private followProcess(event: AgentSupervisorState): void {
    const { state } = event;
    this.options.log.info("[agent-setup] supervisor state:", event);
    if (state === "running") {
      this.ports.forgetAll();
      this.sendIdentity();
    } else if (state !== "stopping") {
      this.client.cancelPending(`agent ${state}`);
      this.listener.withdraw();
      this.readiness.markUnavailable(`agent.${state}`);
    }
    if (!this.shuttingDown)
      this.options.troubles.followProcess(event, this.supervisor.getProcessDiagnostics().stderrTail);
  }

  private followReadiness(ready: ReadyAgentContext | null): void {
    const { sidecar, getReadyContext, log } = this.options;
    // Who is signed in stays so while the agent restarts, and the sidecar with them.
    const syncSidecar = () => sidecar?.syncContext(ready?.agentContext ?? getReadyContext());
    void logFailureOf(syncSidecar, log, "[agent-setup] failed to sync langgraph sidecar context:");
    if (ready) {
      this.ports.deliverToAll();
    } else {
      this.ports.forgetAll();
    }
  }

  private welcome(start: AgentStart): void {
    this.options.troubles.clear();
    void this.options.agentContext.onAgentStarted().then((outcome) => {
      // A shutdown rejects whatever waits for the agent; that is no failure of the start.
      if (!this.shuttingDown) announceStart(start, outcome, this.options);
    });
    const config = this.getHttpConfig();
    if (config) this.listener.announce(config);
  }

  private sendIdentity(): void {
    const { generation, identity } = this.identityUpdate;
    this.supervisor.send({ type: "error-report.identity", generation, identity } satisfies ErrorReportIdentityMessage);
  }
}
