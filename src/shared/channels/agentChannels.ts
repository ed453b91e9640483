/*
 * Types the channels through which a page reads the agent's state, receives the agent's events and
 * gets its port. The port exchange runs on events and one-way messages instead of on a request:
 * main sends an allocation, and the page answers on a channel of its own with the allocation it
 * holds. These are types only, so nothing here exists at run time.
 */
import type { PluginLifecycleEvent, SkillSyncEvent } from "@korvane/protocol";
import type {
  AgentContextReadiness,
  AgentGatewayEvent,
  AgentHttpConfig,
  AgentProcessState,
  AgentTrouble,
} from "../agent/agentStates.ts";
import type { RendererPortAllocation } from "../agent/RendererPortAllocation.ts";
import type { Event, OneWay, Request } from "./channelKinds.ts";

/**
 * An acknowledgement isn't tied to the event before it, so it has to carry the whole allocation to
 * say which port is meant. The test tag is set by a one-way message, so the caller learns nothing
 * from that call itself.
 */
export interface AgentChannels {
  "agent:state": Request<[], AgentProcessState>;
  "agent:http-config": Request<[], AgentHttpConfig | null>;
  "studio:sync-model": Request<[modelRef: string]>;
  /** Comes with the port itself. */
  "agent:renderer-port": Event<RendererPortAllocation>;
  "agent:renderer-port-check": Event<RendererPortAllocation>;
  "agent:renderer-port-ack": OneWay<[held: RendererPortAllocation]>;
  /** Asks again for an allocation that never arrived, or without one for any port at all. */
  "agent:renderer-port-request": OneWay<[missing?: RendererPortAllocation]>;
  "agent:renderer-port-failed": Event<RendererPortAllocation>;
  "agent:gateway": Event<AgentGatewayEvent>;
  "agent:degraded": Event<{ reason: string }>;
  /** Null when it is over. */
  "agent:trouble": Event<AgentTrouble | null>;
  "agent:retry": Request;
  "agent:context-ready": Event<AgentContextReadiness>;
  "agent:skill-sync": Event<SkillSyncEvent>;
  "agent:plugin-event": Event<{ event: PluginLifecycleEvent; contextLifecycleGeneration: number }>;
  "test-tag:get": Request<[], string | null>;
  "test-tag:set-and-restart": OneWay<[tag: string | null]>;
  "test-tag:changed": Event<string | null>;
}
