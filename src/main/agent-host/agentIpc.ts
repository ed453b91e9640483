/*
 * Connects the windows' requests about the agent to the host that serves now. Each request reads
 * `agentRef.current` afresh, so one that comes after a restart reaches the new host, and one that
 * comes during it gets a stopped state or null. Outcomes of the agent context feed `troubles`,
 * which the state reply, the port request and the retry then consult. A test tag change is stored,
 * told to the windows and followed by a restart.
 */
import type { AgentProcessState } from "#shared/agent/agentStates.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import { type BroadcastToWindows, sendToWindow } from "../app/pageEvents.ts";
import { clearTestTag, readTestTag, writeTestTag } from "../app/testTag.ts";
import type { UserDataPaths } from "../app/userDataPaths.ts";
import type { AgentContextEvents } from "../auth/session/AgentContextKeeper.ts";
import type { AgentHost } from "./AgentHost.ts";
import type { AgentRef } from "./AgentRef.ts";
import type { AgentTroubles } from "./AgentTroubles.ts";
import { logFailureOf } from "./logFailureOf.ts";

export interface AgentIpcOptions {
  agentRef: AgentRef;
  agentContext: AgentContextEvents;
  troubles: AgentTroubles;
  paths: Pick<UserDataPaths, "testTagPath">;
  broadcast: BroadcastToWindows;
  log: Logger;
}

export function registerAgentIpc(registry: IpcRegistry, options: AgentIpcOptions): void {
  const { agentRef, agentContext, troubles, paths } = options;
  registry
    .addCleanup(agentContext.onOutcome((outcome) => troubles.followContext(outcome)))
    .handle(IpcChannels.AGENT_STATE, () => ({
      ...processStateOf(agentRef.current),
      ...(troubles.current && { trouble: troubles.current }),
    }))
    .handle(IpcChannels.AGENT_RETRY, () => retry(options))
    // Every page that has just loaded asks for a port. It must learn when none is going to come.
    .on(IpcChannels.AGENT_RENDERER_PORT_REQUEST, ({ window }) => {
      if (troubles.current) sendToWindow(window, IpcChannels.AGENT_TROUBLE, troubles.current);
    })
    .handle(IpcChannels.AGENT_HTTP_CONFIG, () => agentRef.current?.getHttpConfig() ?? null)
    .handle(IpcChannels.STUDIO_SYNC_MODEL, (_sender, modelRef) =>
      agentRef.current?.syncStudioModel(textOrNull(modelRef)),
    )
    .handle(IpcChannels.TEST_TAG_GET, () => readTestTag(paths.testTagPath))
    .on(IpcChannels.TEST_TAG_SET_AND_RESTART, (_sender, tag) => changeTestTag(textOrNull(tag) || null, options));
}

function processStateOf(host: AgentHost | undefined): AgentProcessState {
  // With no host, as during a restart, the pages still get a full state with generation 0.
  if (!host)
    return { state: "stopped", pid: null, contextReady: false, agentContext: null, contextLifecycleGeneration: 0 };
  return {
    state: host.supervisor.getState(),
    pid: host.supervisor.getCurrentPid(),
    contextReady: host.isContextReady(),
    ...host.getContextReadiness(),
  };
}

/** An agent that answers only has to try again. Any other is replaced. */
async function retry({ agentRef, agentContext, troubles }: AgentIpcOptions): Promise<void> {
  // Without a trouble there is nothing to retry, so a late request can't restart an agent that
  // serves.
  if (!troubles.current) return;
  // A silent agent may still count as "running", so the state alone doesn't prove that it answers.
  // With "load-failed" the process is kept and only the context is loaded again; with
  // "unresponsive" it is replaced.
  const isAnswering = agentRef.current?.supervisor.getState() === "running" && troubles.current.kind !== "unresponsive";
  await (isAnswering ? agentContext.bringToCommittedContext() : agentRef.restart());
}

function changeTestTag(tag: string | null, { agentRef, paths, broadcast, log }: AgentIpcOptions): void {
  // The file comes before the restart, because a host made later without an explicit tag reads it
  // from there. An empty string has become null by now and clears the tag.
  if (tag) writeTestTag(paths.testTagPath, tag, log);
  else clearTestTag(paths.testTagPath);
  broadcast(IpcChannels.TEST_TAG_CHANGED, tag);
  // Nobody waits for this restart, so its failure ends in the log. If another restart is already
  // waiting, this tag replaces the one it was to use.
  void logFailureOf(() => agentRef.restart(tag), log, "[test-tag] failed to restart agent after tag change:");
}

/**
 * The parameter comes from a page and is unchecked until here.
 */
function textOrNull(given: unknown): string | null {
  return typeof given === "string" ? given : null;
}
