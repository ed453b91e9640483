/*
 * Takes the agent ports that the main process delivers to a window and hands the accepted one to
 * the AgentPortClient. Ports, readiness, failed deliveries and receipt checks each come in on
 * their own channel, and are weighed against shared marks: the highest generation seen, the lowest
 * still acceptable and the allocation held. The outcome is an acknowledgement, a new request for a
 * port or a change in the client's availability, and state changes are published as an
 * AgentTransportState. Messages from a generation already passed leave that state as it was.
 */
import { check, openRecord, z } from "@korvane/protocol";
import type { Port } from "@korvane/shell/bridge";
import type { AgentTransportState } from "#shared/agent/agentStates.ts";
import { RendererPortAllocation } from "#shared/agent/RendererPortAllocation.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { type AgentPortClient, SWITCHING } from "./AgentPortClient.ts";
import type { MainChannels } from "./mainChannels.ts";

/**
 * Only the exact values true and false of ready are acted on. With anything else, or without the
 * field, the message merely advances the highest generation seen.
 */
const Readiness = openRecord({ contextLifecycleGeneration: z.int(), ready: z.unknown().optional() });

/**
 * Decides which of the ports that the main process delivers this window keeps: the newest by generation, then by
 * allocation. A generation's port and its "ready" arrive in either order; only both together let requests flow.
 */
export class PortHandoff {
  /**
   * Stays true once set, so getGeneration keeps answering with the highest generation seen even
   * while no port is held.
   */
  private hasAcceptedPort = false;
  private highestSeenGeneration = -1;
  private minAcceptableGeneration = -1;
  /** The allocation of the attached port. */
  private held: RendererPortAllocation | null = null;
  /**
   * Set when a delivery fails, cleared by the next accepted port or by the readiness of another
   * generation. While it stands, a "ready" for the failed generation does not make the client
   * available.
   */
  private failedDeliveryPending = false;
  private state: AgentTransportState = waitingFor(-1);
  private readonly stateListeners = new ListenerSet<[AgentTransportState]>();
  private readonly acknowledge;
  private readonly requestPort;

  constructor(
    private readonly client: AgentPortClient,
    main: MainChannels,
    private readonly log: Logger,
  ) {
    this.acknowledge = main.send(IpcChannels.AGENT_RENDERER_PORT_ACK);
    this.requestPort = main.send(IpcChannels.AGENT_RENDERER_PORT_REQUEST);
    main.receive(IpcChannels.AGENT_RENDERER_PORT_CHECK, (payload) => this.onReceiptCheck(payload));
    main.receive(IpcChannels.AGENT_RENDERER_PORT_FAILED, (payload) => this.onDeliveryFailed(payload));
    main.receive(IpcChannels.AGENT_DEGRADED, () => client.setDegraded());
    main.receive(IpcChannels.AGENT_TROUBLE, (trouble) => {
      if (trouble && !this.held) client.setDegraded();
    });
    main.receive(IpcChannels.AGENT_RENDERER_PORT, (payload, port) => this.onPort(payload, port));
    main.receive(IpcChannels.AGENT_CONTEXT_READY, (payload) => this.onReadiness(payload));
  }

  /**
   * What a chat request is stamped with; -1 before the first port. One that waits for a new generation's port belongs
   * to that generation: with the stamp of the port before, the agent would refuse it.
   */
  getGeneration = (): number => (this.hasAcceptedPort ? this.highestSeenGeneration : -1);

  getTransportState = (): AgentTransportState => ({ ...this.state });

  onTransportStateChanged = (listener: (state: AgentTransportState) => void): (() => void) =>
    this.stateListeners.add((state) => listener({ ...state }));

  reconnectPort = (): void => {
    if (this.state.status === "connected") return;
    this.setState({ ...this.state, status: "waiting" });
    this.requestPort();
  };

  private onPort(payload: unknown, port: Port | undefined): void {
    this.log.info("[bridge] agent port arrived", { ports: port ? 1 : 0 });
    if (!port) return;
    const allocation = this.acceptable(payload);
    // A payload that is not acceptable counts as "older", so its port is closed without an
    // acknowledgement.
    const age = allocation ? this.compareWithHeld(allocation) : "older";
    if (!allocation || age !== "newer") {
      port.close();
      // A repeat of the held allocation is acknowledged once more, while its extra port is closed
      // and the attached one stays.
      if (age === "same" && this.held) this.acknowledge(this.held);
      return;
    }
    // The call to see comes first because it must record the generation whether or not a port is
    // held. Requests still waiting for the earlier generation fail with SWITCHING before this port
    // is attached.
    if (this.see(allocation.contextLifecycleGeneration) && !this.held) this.client.failWaiting(SWITCHING);
    this.hasAcceptedPort = true;
    this.held = allocation;
    if (this.failedDeliveryPending) this.client.setContextAvailable();
    this.failedDeliveryPending = false;
    this.client.setPort(port);
    this.acknowledge(allocation);
    this.setState({ status: "connected", ...allocation });
  }

  /** The main process has no acknowledgement yet: either that was lost, or the port. */
  private onReceiptCheck(payload: unknown): void {
    const probed = check(RendererPortAllocation, payload);
    if (!probed.ok || probed.value.contextLifecycleGeneration < this.highestSeenGeneration) return;
    // The instance is compared too: the same generation and allocation from another runtime
    // instance does not count as held, and the port is requested instead.
    const isHeld =
      this.compareWithHeld(probed.value) === "same" && this.held?.runtimeInstanceId === probed.value.runtimeInstanceId;
    if (isHeld) this.acknowledge(probed.value);
    else this.requestPort(probed.value);
  }

  private onDeliveryFailed(payload: unknown): void {
    const allocation = this.acceptable(payload);
    if (!allocation) return;
    const age = this.compareWithHeld(allocation);
    if (age === "same" && this.held) this.acknowledge(this.held);
    if (age !== "newer") return;
    this.see(allocation.contextLifecycleGeneration);
    this.failedDeliveryPending = true;
    this.letGo("Agent connection failed");
    this.setState({ status: "failed", ...allocation });
  }

  private onReadiness(payload: unknown): void {
    const readiness = check(Readiness, payload);
    if (!readiness.ok) return;
    const { contextLifecycleGeneration: generation, ready } = readiness.value;
    if (generation < this.highestSeenGeneration) return;
    const replacesAnother = this.see(generation);

    if (ready === false) {
      // With generation 4 not ready the floor becomes 5, so a late port for 4 is refused although
      // 4 is also the highest generation seen. Math.max keeps the floor from sinking.
      this.minAcceptableGeneration = Math.max(this.minAcceptableGeneration, generation + 1);
      this.letGo();
      this.setState(waitingFor(generation));
    } else if (ready === true) {
      // The failed delivery of this very generation stands until a port arrives.
      if (this.failedDeliveryPending && this.state.contextLifecycleGeneration === generation) return;
      // If the port of generation 5 came before this "ready", see(5) returns false and the held
      // generation is not below 5, so the port stays. A held port of generation 4 is let go.
      if (replacesAnother || (this.held && this.held.contextLifecycleGeneration < generation)) this.letGo();
      this.failedDeliveryPending = false;
      this.client.setContextAvailable();
      if (!this.held) this.setState(waitingFor(generation));
    }
  }

  /** True when the generation follows another one: what is still queued was meant for that other. */
  private see(generation: number): boolean {
    // The first generation seen follows nothing, since before is -1, and gives false. Callers must
    // have ruled out lower generations, because the assignment would move the mark backwards.
    const before = this.highestSeenGeneration;
    this.highestSeenGeneration = generation;
    return before >= 0 && generation > before;
  }

  private acceptable(payload: unknown): RendererPortAllocation | null {
    const allocation = check(RendererPortAllocation, payload);
    const lowest = Math.max(this.highestSeenGeneration, this.minAcceptableGeneration);
    return allocation.ok && allocation.value.contextLifecycleGeneration >= lowest ? allocation.value : null;
  }

  /** For an allocation whose generation is not behind. */
  private compareWithHeld({ contextLifecycleGeneration, allocationId }: RendererPortAllocation) {
    // Also the case when nothing is held: undefined equals no generation.
    if (this.held?.contextLifecycleGeneration !== contextLifecycleGeneration) return "newer";
    if (allocationId === this.held.allocationId) return "same";
    // As text, "10" would sort before "9"; as BigInt it is the newer one, and long ids lose no
    // precision.
    return BigInt(allocationId) > BigInt(this.held.allocationId) ? "newer" : "older";
  }

  private letGo(reason?: string): void {
    this.held = null;
    this.client.setContextUnavailable(reason);
  }

  private setState(state: AgentTransportState): void {
    this.state = state;
    this.stateListeners.emit(state);
  }
}

function waitingFor(contextLifecycleGeneration: number): AgentTransportState {
  return { status: "waiting", contextLifecycleGeneration, runtimeInstanceId: null };
}
