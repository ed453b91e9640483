import type { AppContext } from "@korvane/protocol";

/** Whether pages may talk to the agent. The generation rises with every context that becomes ready. */
export interface AgentContextReadiness {
  ready: boolean;
  reason: string;
  agentContext: AppContext | null;
  contextLifecycleGeneration: number;
}

/** Why the agent doesn't serve. `detail` is a path or the agent's own words, and may be empty. */
export interface AgentTrouble {
  kind: "disk-full" | "read-only" | "load-failed" | "unresponsive" | "exited" | "degraded";
  detail: string;
}

export interface AgentProcessState {
  state: "stopped" | "running" | "stopping" | "degraded";
  pid: number | null;
  contextReady: boolean;
  agentContext: AppContext | null;
  contextLifecycleGeneration: number;
  trouble?: AgentTrouble;
}

export type AgentGatewayEvent = { ts: number } & (
  | { type: "spawned"; pid: number; attempt: number }
  | { type: "stabilized" }
  | { type: "crashed"; exitCode: number }
  | { type: "backoff-scheduled"; delayMs: number; attempt: number }
  | { type: "degraded"; reason: "restart-limit-exceeded"; crashCount: number }
  | { type: "graceful-exit"; exitCode: number }
  | { type: "unhealthy-kill"; reason: string }
  | { type: "ready"; pid: number; readyAfterMs: number }
);

/** The agent's loopback listener. */
export interface AgentHttpConfig {
  host: string;
  port: number;
  token: string;
}

/** How a window's port to the agent stands. The generation is -1 before any is known. */
export interface AgentTransportState {
  status: "waiting" | "connected" | "failed";
  contextLifecycleGeneration: number;
  runtimeInstanceId: string | null;
  allocationId?: string;
}

export interface AgentPortHealth {
  connected: boolean;
  degraded: boolean;
  prePortQueue: number;
  inFlightRequests: number;
  listeners: number;
  lastPortAttachedAt: number | null;
  replaceCount: number;
}
