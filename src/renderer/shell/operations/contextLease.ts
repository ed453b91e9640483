import { type AppContext, isSameContext } from "@korvane/protocol";
import { getSessionScope, type SessionScope } from "../state/sessionScope.ts";

export interface AgentContextSnapshot {
  ready: boolean;
  agentContext: AppContext | null;
  contextLifecycleGeneration: number;
}

/** The account, company and agent context under which some work began. Ask `isCurrent` before using its result. */
export interface ContextLease extends SessionScope {
  /** Null when no agent context was known yet. */
  contextLifecycleGeneration: number | null;
  isCurrent(): boolean;
}

let source: (() => AgentContextSnapshot) | null = null;

export function registerAgentContextSource(getSnapshot: () => AgentContextSnapshot): () => void {
  source = getSnapshot;
  return () => {
    if (source === getSnapshot) source = null;
  };
}

export function getAgentContextSnapshot(): AgentContextSnapshot | null {
  const snapshot = source?.();
  return snapshot && snapshot.contextLifecycleGeneration >= 0 ? snapshot : null;
}

/** Null while nobody is signed in, or while the agent doesn't serve the signed-in account and company. */
export function acquireContextLease(
  options: { expectedContextLifecycleGeneration?: number } = {},
): ContextLease | null {
  const scope = getSessionScope();
  if (!scope) return null;
  const generation = getAgentContextSnapshot()?.contextLifecycleGeneration ?? null;
  const { expectedContextLifecycleGeneration: expected = generation } = options;
  const isCurrent = () => {
    const snapshot = getAgentContextSnapshot();
    const isSameAgent = snapshot ? isAgentContextCurrent(snapshot, scope, generation) : generation === null;
    return isSameAgent && isSameContext(getSessionScope(), scope);
  };
  if (generation !== null && (expected !== generation || !isCurrent())) return null;
  return { ...scope, contextLifecycleGeneration: generation, isCurrent };
}

export function isAgentContextCurrent(snapshot: AgentContextSnapshot, scope: SessionScope, generation: number | null) {
  const { ready, agentContext, contextLifecycleGeneration } = snapshot;
  return ready && contextLifecycleGeneration === generation && isSameContext(agentContext, scope);
}
