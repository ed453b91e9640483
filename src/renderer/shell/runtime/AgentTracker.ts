/*
 * Joins three streams of news, about the agent's process, its context and this window's port, and
 * writes the result to the app state. The tracker subscribes first and reads the present state
 * afterwards; the flags in `heard` keep that late answer from undoing newer events. Context, port
 * and session changes end in `evaluate`, which acts only when readiness rises or falls, and which
 * shows or takes away the notice of a failed port. Plugin stores and cached queries are reset
 * along the way, so that nothing of one context is shown in the next.
 */
import { isSameContext } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type {
  AgentGatewayEvent,
  AgentProcessState,
  AgentTransportState,
  AgentTrouble,
} from "#shared/agent/agentStates.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { type AgentContextSnapshot, registerAgentContextSource } from "../operations/contextLease.ts";
import { forgetUnusedQueries, resetQueryCache } from "../operations/queryClient.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { getSessionScope } from "../state/sessionScope.ts";
import { getAppState, onDidChangeAppState, useAppStateStore } from "../state/useAppStateStore.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";
import { stopAll } from "../stopAll.ts";
import { showAgentTroubleNotice } from "./showAgentTroubleNotice.tsx";
import { showConnectionFailedToast } from "./showConnectionFailedToast.tsx";

/**
 * An event type that isn't listed says nothing about readiness and leaves it as it was.
 */
const READY_AFTER: Partial<Record<AgentGatewayEvent["type"], boolean>> = {
  spawned: true,
  ready: true,
  crashed: false,
  "graceful-exit": false,
  "unhealthy-kill": false,
  degraded: false,
};

/**
 * Follows the agent's process, its context and this window's port, and derives `contextReady` from the three.
 * Their news arrive in any order; a generation never goes back.
 */
export class AgentTracker {
  /**
   * The generation starts at -1, so that a first context of generation 0 already counts as a step
   * forward.
   */
  private context: AgentContextSnapshot = { ready: false, agentContext: null, contextLifecycleGeneration: -1 };
  private transport: AgentTransportState;
  /** What events have told since the first read went out, whose answer is older than they are. */
  private readonly heard = { process: false, context: false, trouble: false };
  private readonly contextListeners = new ListenerSet<[AgentContextSnapshot]>((error) =>
    console.error("[AppRuntime]", error),
  );
  private failureToast: { generation: number; dismiss(): void } | null = null;
  private dismissTroubleNotice: (() => void) | undefined;
  private readonly stopListening: () => void;
  private stopped = false;

  constructor(private readonly agentAPI: Window["agentAPI"]) {
    // Subscribing comes before both reads below; an event between a read and a later subscription
    // would be lost.
    this.stopListening = stopAll(
      agentAPI.onGatewayEvent((event) => this.onGatewayEvent(event)),
      agentAPI.onTransportStateChanged((transport) => this.onTransport(transport)),
      agentAPI.onContextReady((context) => this.onContextEvent(context)),
      agentAPI.onTrouble((trouble) => this.onTrouble(trouble)),
      onDidChangeAppState(
        ({ session }) => session,
        () => this.onSessionChanged(),
      ),
      registerAgentContextSource(() => this.snapshot()),
    );
    // No evaluation is needed here: the context isn't ready yet, so the port alone can't change
    // the outcome.
    this.transport = agentAPI.getTransportState();
    agentAPI.getContextState().then(
      (state) => this.onFirstRead(state),
      // The agent host may not be up yet. Its events will tell the same.
      () => {},
    );
  }

  /** Tells of each context that the agent has named, in order. That a crash has ended one is no such news. */
  readonly onContext = (listener: (context: AgentContextSnapshot) => void) => this.contextListeners.add(listener);

  stop(): void {
    // The pending first read can't be called back, so its handler looks at this flag before it
    // touches the app state.
    this.stopped = true;
    this.stopListening();
    this.failureToast?.dismiss();
    this.dismissTroubleNotice?.();
  }

  private onTrouble(trouble: AgentTrouble | null): void {
    this.heard.trouble = true;
    // The same trouble told again leaves its notice standing instead of closing and reopening it.
    if (isEqual(trouble, getAppState().agentTrouble)) return;
    this.dismissTroubleNotice?.();
    this.dismissTroubleNotice = trouble ? showAgentTroubleNotice(trouble, () => this.agentAPI.retry()) : undefined;
    useAppStateStore.getState().setAgentTrouble(trouble);
  }

  private onGatewayEvent({ type }: AgentGatewayEvent): void {
    const agentReady = READY_AFTER[type];
    if (agentReady === undefined) return;
    this.heard.process = true;
    // This must run before the store is written, because it compares with the old readiness. A
    // crash followed by `degraded` thus warns once.
    if (!agentReady) this.onAgentLost(type);
    useAppStateStore.getState().setAgentReady(agentReady);
  }

  private onAgentLost(type: AgentGatewayEvent["type"]): void {
    const { agentReady, agentTrouble } = getAppState();
    if (agentReady) console.info("[AppRuntime] agent readiness fell, contextReady is cleared", { type });
    // An agent that nobody is going to start again has been told of as a trouble by now.
    if (agentReady && !agentTrouble) toast.warning(translate("agentDisconnectedAttemptingReconnect"));
    // A lost process ends its context too. Without this flag, a first read that was sent before
    // the crash could bring the context back.
    this.heard.context = true;
    // The generation is kept, so older contexts are still refused, while the same one may become
    // ready again.
    this.context = { ...this.context, ready: false, agentContext: null };
    if (getAppState().contextReady) resetPluginStores();
    forgetUnusedQueries();
  }

  private onTransport(transport: AgentTransportState): void {
    // An equal generation is let through, since a port changes its status within one generation.
    if (transport.contextLifecycleGeneration < this.transport.contextLifecycleGeneration) return;
    this.transport = transport;
    this.evaluate();
  }

  private onContextEvent({ ready, agentContext, contextLifecycleGeneration }: AgentContextSnapshot): void {
    const meaning = ready ? "(context.switch.ready)" : "(context unloaded or switch failed → logout / tenant switch)";
    console.info(`[AppRuntime] agent context ${meaning}`, { contextLifecycleGeneration });
    this.heard.context = true;
    this.applyContext({ ready, agentContext, contextLifecycleGeneration });
  }

  private onFirstRead({
    state,
    contextReady,
    agentContext,
    contextLifecycleGeneration,
    trouble,
  }: AgentProcessState): void {
    if (this.stopped) return;
    console.info("[AppRuntime] agent state", { state });
    if (!this.heard.trouble) this.onTrouble(trouble ?? null);
    // A context event also outdates the process state in this answer, so either kind of news is
    // enough to pass it over.
    if (!this.heard.process && !this.heard.context) useAppStateStore.getState().setAgentReady(state === "running");
    if (!this.heard.context) this.applyContext({ ready: contextReady, agentContext, contextLifecycleGeneration });
  }

  /**
   * The cache is reset once either way: here when the new session isn't ready, or in `evaluate`,
   * which sees a rise when it is.
   */
  private onSessionChanged(): void {
    resetPluginStores();
    // The store has dropped `contextReady` by itself, so `evaluate` sees no fall.
    if (!this.isContextReady()) resetQueryCache();
    this.evaluate();
  }

  private applyContext(context: AgentContextSnapshot): void {
    // With generation 2 in place, a context of generation 1 gives -1 and is dropped, 3 gives 1 and
    // empties the plugin stores, and 2 again gives 0 and only replaces the context.
    const step = context.contextLifecycleGeneration - this.context.contextLifecycleGeneration;
    if (step < 0) return;
    if (step > 0) resetPluginStores();
    this.context = context;
    this.evaluate();
    // Listeners are told last, when `contextReady` already fits the new context.
    this.contextListeners.emit(context);
  }

  /**
   * What leases are made from: a context counts as ready only while a port of the same generation
   * is connected.
   */
  private snapshot(): AgentContextSnapshot {
    return { ...this.context, ready: this.context.ready && this.isPort("connected") };
  }

  private isPort(status: AgentTransportState["status"]): boolean {
    const { transport, context } = this;
    return transport.status === status && transport.contextLifecycleGeneration === context.contextLifecycleGeneration;
  }

  private isContextReady(): boolean {
    const { ready, agentContext } = this.snapshot();
    return ready && isSameContext(agentContext, getSessionScope());
  }

  private evaluate(): void {
    const ready = this.isContextReady();
    if (ready !== getAppState().contextReady) {
      if (ready) {
        // The cache is emptied before readiness is published, so that nobody who reacts to it
        // finds data from before.
        resetQueryCache();
      } else {
        resetPluginStores();
        forgetUnusedQueries();
      }
      useAppStateStore.getState().setContextReady(ready);
    }
    // A port that is neither connected nor failed leaves an open notice as it is.
    if (ready || !this.context.ready) this.failureToast?.dismiss();
    else if (this.isPort("failed")) this.onPortFailed();
  }

  private onPortFailed(): void {
    const { contextLifecycleGeneration: generation, agentContext } = this.context;
    // Dismissing the notice doesn't clear this field, so one generation isn't told of twice. Only
    // the reconnect button clears it.
    if (this.failureToast?.generation === generation) return;
    const { switchingTargetCompanyId, failSwitch } = useCompanySwitchStore.getState();
    // A company switch that waits for this very agent can't complete without the port, so it fails
    // now.
    if (switchingTargetCompanyId === agentContext?.companyId) failSwitch(translate("agentConnectionFailed"));

    this.failureToast?.dismiss();
    const dismiss = showConnectionFailedToast(() => {
      // Cleared before the port is asked for, so that another failure of the same generation is
      // shown again.
      this.failureToast = null;
      this.agentAPI.reconnectPort();
    });
    this.failureToast = { generation, dismiss };
  }
}

function resetPluginStores(): void {
  const { plugins } = shellSlots();
  plugins.usePluginInstallFlowStore.getState().reset();
  plugins.usePluginSyncStatusStore.getState().reset();
}
