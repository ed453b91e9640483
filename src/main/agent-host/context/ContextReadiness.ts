import {
  type AppContext,
  type ContextLifecycleEvent,
  isSameContext,
  type UpdateTokenInput,
  type UpdateTokenResult,
} from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import { logFailureOf } from "../logFailureOf.ts";
import type { SupervisorClient } from "../requests/SupervisorClient.ts";

export interface ReadyAgentContext {
  agentContext: AppContext;
  runtimeInstanceId: string | null;
  contextLifecycleGeneration: number;
}

export interface ContextReadinessOptions extends HostSurroundings {
  /** Shared by all hosts of one run, so that the generation never falls. */
  contextLifecycleGenerationRef: { current: number };
  client: Pick<SupervisorClient, "updateToken">;
  /** Called at each change, before the windows hear of it. */
  onChange(ready: ReadyAgentContext | null): void;
  /** The agent has loaded the profile and serves it. */
  onContextReady(): unknown;
  /** The agent can't load the profile. */
  onContextFailed(): unknown;
}

/** A context that the agent has loaded and that pages may not use yet. */
interface Candidate {
  agentContext: AppContext;
  runtimeInstanceId: string | null;
  reason: string;
  token: "unbound" | "binding" | "bound";
}

/**
 * Decides whether pages may talk to the agent. That takes three things: the agent has loaded a context, the session
 * has committed the same one, and a token sent after the loading was taken for it.
 */
export class ContextReadiness {
  private ready: ReadyAgentContext | null = null;
  private pending: Candidate | null = null;

  constructor(private readonly options: ContextReadinessOptions) {}

  get current(): ReadyAgentContext | null {
    return this.ready;
  }

  get generation(): number {
    return this.options.contextLifecycleGenerationRef.current;
  }

  /** Passes the token on, and opens the pending context when the agent has taken it for that one. */
  async updateToken(params: UpdateTokenInput): Promise<UpdateTokenResult> {
    const { client } = this.options;
    const candidate = this.pending;
    const isBinding = candidate?.token === "unbound" && params.accessToken && this.isCommitted(candidate);
    if (!isBinding || !isSameContext(params.expectedContext, candidate.agentContext)) return client.updateToken(params);

    candidate.token = "binding";
    const result = await client.updateToken(params).finally(() => {
      candidate.token = "unbound";
    });
    // The user may have signed out or switched while the agent answered.
    if (result.status === "updated" && this.pending === candidate && this.isCommitted(candidate)) {
      candidate.token = "bound";
      this.markReady(candidate);
    }
    return result;
  }

  confirmCommittedContext(): void {
    if (this.pending) this.markReady(this.pending);
  }

  follow({ type, phase, currentContext, runtimeInstanceId }: ContextLifecycleEvent): void {
    const { onContextFailed, log } = this.options;
    if (type === "context.switch.ready") {
      if (currentContext) this.pending = candidateOf(currentContext, runtimeInstanceId, type);
    } else if (type === "context.unload.failed" && phase === "ready" && currentContext) {
      this.stayOn(currentContext, type);
    } else if (type === "context.switch.failed") {
      if (phase !== "ready") this.markUnavailable(type, { alwaysAnnounce: true });
      void logFailureOf(onContextFailed, log, "[agent-setup] import rollback failed:");
    } else if (type === "context.switch.preparing_failed" && this.ready) {
      log.info("[agent-setup] context remains ready after preparation failure");
    } else if (LEAVES_NO_CONTEXT.has(type)) {
      this.markUnavailable(type, { alwaysAnnounce: true });
    }
  }

  markUnavailable(reason: string, { alwaysAnnounce = false } = {}): void {
    const { onChange, broadcast, log } = this.options;
    const wasReady = this.ready !== null;
    this.ready = null;
    this.pending = null;
    onChange(null);
    if (!wasReady && !alwaysAnnounce) return;
    const contextLifecycleGeneration = this.advanceGeneration();
    broadcast(IpcChannels.AGENT_CONTEXT_READY, {
      ready: false,
      reason,
      agentContext: null,
      contextLifecycleGeneration,
    });
    log.info(`[agent-setup] contextReady → false (event: ${reason})`);
  }

  private stayOn(context: AppContext, reason: string): void {
    const { ready, pending } = this;
    if (isSameContext(ready?.agentContext, context)) return;
    const isPending = pending && isSameContext(pending.agentContext, context);
    this.markReady(isPending ? pending : candidateOf(context, ready?.runtimeInstanceId, reason));
  }

  private markReady(candidate: Candidate): void {
    const { getReadyContext, onChange, onContextReady, companySwitchDiagnostics, broadcast, log } = this.options;
    const { agentContext, runtimeInstanceId, reason } = candidate;
    if (!this.isCommitted(candidate)) {
      const committedContext = getReadyContext();
      companySwitchDiagnostics.record("ready_match", { agentContext, committedContext, readyMatched: false });
      return;
    }
    if (candidate.token !== "bound") return;
    const contextLifecycleGeneration = this.advanceGeneration();
    this.pending = null;
    this.ready = { agentContext, runtimeInstanceId, contextLifecycleGeneration };
    companySwitchDiagnostics.record("port_allocate", { ...this.ready });
    onChange(this.ready);
    broadcast(IpcChannels.AGENT_CONTEXT_READY, { ready: true, reason, agentContext, contextLifecycleGeneration });
    log.info("[agent-setup] contextReady → true");
    void logFailureOf(onContextReady, log, "[agent-setup] import health confirmation failed:");
  }

  private isCommitted({ agentContext }: Candidate): boolean {
    return isSameContext(agentContext, this.options.getReadyContext());
  }

  private advanceGeneration(): number {
    return ++this.options.contextLifecycleGenerationRef.current;
  }
}

const LEAVES_NO_CONTEXT = new Set<ContextLifecycleEvent["type"]>([
  "context.switch.preparing_failed",
  "context.switch.unloaded",
  "context.unload.completed",
  "context.unload.failed",
]);

function candidateOf(agentContext: AppContext, instanceId: string | null | undefined, reason: string): Candidate {
  return { agentContext, runtimeInstanceId: instanceId ?? null, reason, token: "unbound" };
}
