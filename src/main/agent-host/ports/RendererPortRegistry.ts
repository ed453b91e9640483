/*
 * Connects each application window to the agent by a message channel and keeps track of whether
 * the port arrived. Window events and page messages come in here and are passed to the tracker,
 * which decides when to allocate, probe or give up and calls back into this class to do it. The
 * tracker knows windows only by id, so each callback looks up the window and the ready context
 * afresh. What pages send is matched against the ready generation and runtime before the tracker
 * hears of it.
 */
import { check, type RendererPortMessage } from "@korvane/protocol";
import type { AppWindow, HelperProcess, Shell } from "@korvane/shell";
import { RendererPortAllocation } from "#shared/agent/RendererPortAllocation.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { IpcRegistry, isApplicationPage } from "../../app/IpcRegistry.ts";
import { sendToWindow } from "../../app/pageEvents.ts";
import type { ReadyAgentContext } from "../context/ContextReadiness.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { AgentSupervisor } from "../process/AgentSupervisor.ts";
import { PortDeliveryTracker } from "./PortDeliveryTracker.ts";

export interface RendererPortRegistryOptions extends HostSurroundings {
  shell: Pick<Shell, "app" | "windows" | "channels" | "processes">;
  supervisor: Pick<AgentSupervisor, "getCurrentProcess" | "getState">;
  /** Null while pages may not talk to the agent. */
  getReady(): ReadyAgentContext | null;
}

/** Gives every window a private channel to the agent, for as long as the agent's context is ready. */
export class RendererPortRegistry {
  /**
   * The tracker keeps the counts and timers. The callbacks are arrow functions because they run
   * later, from its timers too, and need this instance.
   */
  private readonly tracker = new PortDeliveryTracker({
    allocate: (windowId, allocationId) => this.allocate(windowId, allocationId),
    probe: (windowId, allocationId) => this.probe(windowId, allocationId),
    onExhausted: (windowId, allocationId) => this.giveUp(windowId, allocationId),
  });
  /** Not the process's registry: these listeners end with their host, and the next host brings its own. */
  private readonly listeners: IpcRegistry;
  /** One for each open window. */
  private readonly unwatchers = new Set<() => void>();

  constructor(private readonly options: RendererPortRegistryOptions) {
    const { app, windows, channels } = options.shell;
    const watch = (window: AppWindow) => this.watch(window);
    app.on("window-created", watch);
    // Disposing of this registry also takes back the "window-created" listener, by way of the
    // cleanup.
    this.listeners = new IpcRegistry(channels)
      .addCleanup(() => app.off("window-created", watch))
      .on(IpcChannels.AGENT_RENDERER_PORT_ACK, ({ window }, held) => this.takeAcknowledgement(window, held))
      .on(IpcChannels.AGENT_RENDERER_PORT_REQUEST, ({ window }, missing) => this.takeRequest(window, missing));
    // Windows outlive a host. Unwatched, one that reloads would still count as holding its port.
    for (const window of windows.all()) watch(window);
  }

  /**
   * Forgetting comes first: a window that acknowledged an earlier port would otherwise count as
   * served, and `ensure` would do nothing for it.
   */
  deliverToAll(): void {
    this.forgetAll();
    for (const window of this.options.shell.windows.all()) this.deliver(window);
  }

  /**
   * Cancels pending checks too. The tracker's sequence runs on, so a late answer about a forgotten
   * allocation can't match a newer one.
   */
  forgetAll(): void {
    this.tracker.newGeneration();
  }

  dispose(): void {
    // From here on `ensure` does nothing, so an event that still comes in starts no new delivery.
    this.tracker.dispose();
    this.listeners.dispose();
    // Each `unwatch` removes itself from the set while the loop runs, which a Set allows.
    for (const unwatch of this.unwatchers) unwatch();
  }

  /**
   * Ties a delivery to the life of the page in the window: a navigation drops it, the end of
   * loading starts one, and closing ends the watch itself.
   */
  private watch(window: AppWindow): void {
    const { supervisor, getReady, log } = this.options;
    const { id } = window;
    const onClosed = () => {
      log.info("[agent-setup:window] closed, remove from portRegistry registry. win.id:", id);
      this.tracker.forget(id);
      unwatch();
    };
    // A navigation within the page keeps the document and with it the port. Any other one loses
    // the port, so the delivery must go, or the new document would count as served.
    const onNavigation = ({ inPage }: { inPage: boolean }) => inPage || this.tracker.forget(id);
    // Both this and `onFinished` deliver. Whichever comes second finds the delivery "sent" or
    // "acknowledged" and changes nothing; after a failed allocation it is one more try.
    const onStopped = () => this.deliver(window);
    const onFinished = () => {
      const details = { state: supervisor.getState(), contextReady: getReady() !== null };
      log.info("[agent-setup:window] did-finish-load trigger, win.id:", id, details);
      this.deliver(window);
    };
    window.on("closed", onClosed);
    window.on("navigation-started", onNavigation);
    window.on("stopped-loading", onStopped);
    window.on("finished-loading", onFinished);
    // `off` needs the very functions given to `on`, hence the constants above. `onClosed` may name
    // `unwatch` before this line, as it runs only later.
    const unwatch = () => {
      this.unwatchers.delete(unwatch);
      window.off("closed", onClosed);
      window.off("navigation-started", onNavigation);
      window.off("stopped-loading", onStopped);
      window.off("finished-loading", onFinished);
    };
    this.unwatchers.add(unwatch);
  }

  /**
   * A window that is turned away here leaves no entry in the tracker and uses up no attempt, so a
   * later event starts with the full count.
   */
  private deliver(window: AppWindow): void {
    if (this.options.getReady() && canTakePort(window)) this.tracker.ensure(window.id);
  }

  private takeAcknowledgement(window: AppWindow, held: unknown): void {
    const allocationId = this.currentAllocationId(held);
    // The tracker still compares the id with the window's newest allocation; an answer about
    // allocation 1 is ignored once 2 is out.
    if (allocationId) this.tracker.acknowledge(window.id, allocationId);
  }

  /**
   * A request that names an allocation asks for that one again and is bound by the limit on
   * attempts. One without a payload asks for any port and may revive a delivery that was given up.
   * Anything else, stale or malformed, is dropped.
   */
  private takeRequest(window: AppWindow, missing: unknown): void {
    if (!this.options.getReady() || !canTakePort(window)) return;
    const allocationId = this.currentAllocationId(missing);
    if (allocationId) this.tracker.redeliver(window.id, allocationId);
    else if (missing === undefined) this.tracker.reconnect(window.id);
  }

  /** Null for anything but an allocation of the ready generation and runtime instance. */
  private currentAllocationId(payload: unknown): string | null {
    const ready = this.options.getReady();
    const allocation = check(RendererPortAllocation, payload);
    if (!ready || !allocation.ok) return null;
    const { contextLifecycleGeneration, runtimeInstanceId, allocationId } = allocation.value;
    // The id alone won't do: a new host counts from "1" again, so an answer meant for its
    // predecessor could match by number. Generation and runtime tell them apart.
    const isCurrent =
      contextLifecycleGeneration === ready.contextLifecycleGeneration && runtimeInstanceId === ready.runtimeInstanceId;
    return isCurrent ? allocationId : null;
  }

  /**
   * True means that both ends were posted, not that the page has its port. After false the tracker
   * tries again at its next check, and the try counts as one of the three, be it skipped or
   * failed.
   */
  private allocate(windowId: number, allocationId: string): boolean {
    const { supervisor, getReady, log, reporter, companySwitchDiagnostics } = this.options;
    // Read anew at each try, since a retry comes from a timer and the agent or window may have
    // gone meanwhile.
    const [ready, agent, window] = [getReady(), supervisor.getCurrentProcess(), this.findWindow(windowId)];
    if (!ready || !agent || !window || !canTakePort(window)) {
      const details = { hasProcess: agent !== null, hasWindow: window !== undefined };
      log.info("[agent-setup:portRegistry] skip allocate windowId:", windowId, details);
      return false;
    }
    log.info("[agent-setup:portRegistry] trigger actual allocate for windowId:", windowId);
    try {
      this.connect(agent, window, ready, allocationId);
      // Nothing may throw past this method: a retry is called from a timer, where no caller would
      // catch it.
      return true;
    } catch (error) {
      companySwitchDiagnostics.record("port_allocate", { windowId, portAllocated: false });
      reporter.report(error, {
        component: "agent",
        operation: "renderer_port",
        stage: "allocate",
        code: "RENDERER_PORT_ALLOCATION_FAILED",
        context: { windowId, contextLifecycleGeneration: ready.contextLifecycleGeneration },
      });
      log.error("[agent-setup] renderer port allocate failed:", error);
      return false;
    }
  }

  /**
   * Posts one end of a new channel to each side, the agent first. Every try makes a fresh channel,
   * as a port that was transferred can't be sent again.
   */
  private connect(agent: HelperProcess, window: AppWindow, ready: ReadyAgentContext, allocationId: string): void {
    const { agentContext: context, contextLifecycleGeneration } = ready;
    const notice: RendererPortMessage = {
      type: "renderer:port",
      windowId: window.id,
      context,
      contextLifecycleGeneration,
    };
    const [agentEnd, windowEnd] = this.options.shell.processes.createChannel();
    try {
      agent.postMessage(notice, agentEnd);
      window.sendPort(IpcChannels.AGENT_RENDERER_PORT, allocationOf(ready, allocationId), windowEnd);
    } catch (error) {
      // By now the agent may already hold its end. Closing the window's end closes that one too,
      // so a failed try leaves no half-open channel in the agent.
      windowEnd.close();
      throw error;
    }
  }

  /**
   * The page answers with an acknowledgement or a request for the allocation, and those arrive
   * through the listeners.
   */
  private probe(windowId: number, allocationId: string): void {
    const [ready, window] = [this.options.getReady(), this.findWindow(windowId)];
    if (!ready || !window) return;
    try {
      sendToWindow(window, IpcChannels.AGENT_RENDERER_PORT_CHECK, allocationOf(ready, allocationId));
    } catch (error) {
      // A failed probe needs no retry here: the tracker has counted it and set the next check
      // before calling.
      this.options.log.warn("[agent-setup] port receipt probe failed", error);
    }
  }

  /**
   * Tells the page, then the log and the reporter. The delivery stays given up until the page asks
   * for any port or the tracker forgets the window.
   */
  private giveUp(windowId: number, allocationId: string): void {
    const { getReady, log, reporter } = this.options;
    const [ready, window] = [getReady(), this.findWindow(windowId)];
    // Without a context or a window there is nobody left to serve, so that end isn't reported as a
    // failure.
    if (!ready || !window) return;
    const allocation = allocationOf(ready, allocationId);
    try {
      sendToWindow(window, IpcChannels.AGENT_RENDERER_PORT_FAILED, allocation);
    } catch {
      // A window that can't be reached is just what the report below is about.
    }
    const details = { windowId, ...allocation };
    log.error("[agent-setup] renderer port delivery exhausted", details);
    reporter.captureError(
      new Error("Renderer MessagePort delivery was not acknowledged"),
      { component: "agent", operation: "renderer_port", error_code: "RENDERER_PORT_DELIVERY_EXHAUSTED" },
      { renderer_port: details },
    );
  }

  private findWindow(windowId: number): AppWindow | undefined {
    return this.options.shell.windows.all().find(({ id }) => id === windowId);
  }
}

/** Other pages, such as the tray's list, have no use for the agent and would never acknowledge a port. */
function canTakePort(window: AppWindow): boolean {
  // A page that is still loading is passed over for now; the end of its loading calls `deliver`
  // again.
  if (window.isDestroyed() || window.isLoadingMainFrame()) return false;
  // The question is about the window's own page and not about a sender, so the main frame is taken
  // as given.
  return isApplicationPage({ window, isMainFrame: true, url: window.url() });
}

/**
 * Pages send these three fields back, and `currentAllocationId` checks them against the ready
 * context.
 */
function allocationOf(ready: ReadyAgentContext, allocationId: string): RendererPortAllocation {
  const { contextLifecycleGeneration, runtimeInstanceId } = ready;
  return { contextLifecycleGeneration, runtimeInstanceId, allocationId };
}
