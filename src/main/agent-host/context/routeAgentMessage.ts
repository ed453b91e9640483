/*
 * Sorts each message from the agent by its shape and hands it on. Telemetry ends its way at the
 * tracker; the rest is checked against the plugin and the supervisor schema, and what matches
 * neither goes no further than the raw hook. Plugin events reach the windows only while they
 * belong to the runtime and context that are ready. Supervisor events with a phase also feed the
 * switch diagnostics and the readiness, and some of them tell the session side that the agent has
 * moved.
 */
import {
  type ContextLifecycleEvent,
  check,
  isSameContext,
  type SkillSyncEvent,
  type SupervisorEvent,
  SupervisorEventMessage,
  SupervisorPluginEventMessage,
} from "@korvane/protocol";
import { isAgentTelemetryMessage } from "@korvane/protocol/telemetry";
import type { Shell } from "@korvane/shell";
import type { PayloadOf } from "#shared/channels/channelContracts.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { errorName } from "#shared/errorName.ts";
import type { AgentContextEvents } from "../../auth/session/AgentContextKeeper.ts";
import type { TelemetryService } from "../../telemetry/analytics/createTelemetryService.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { ContextReadiness } from "./ContextReadiness.ts";

export interface AgentMessageRoutes extends HostSurroundings {
  shell: Pick<Shell, "windows">;
  readiness: Pick<ContextReadiness, "current" | "follow">;
  agentContext: Pick<AgentContextEvents, "onAgentMoved">;
  telemetry: TelemetryService;
  /** Sees every message. */
  onRawAgentMessage(message: unknown): unknown;
}

/**
 * The types after which the agent has left or reached a context, or failed to reach one. Other
 * lifecycle events update the readiness without calling onAgentMoved.
 */
const MOVES = new Set<ContextLifecycleEvent["type"]>([
  "context.switch.unloaded",
  "context.switch.ready",
  "context.switch.failed",
  "context.unload.completed",
]);

/** Takes what the agent says unasked to whoever it concerns. */
export function routeAgentMessage(message: unknown, routes: AgentMessageRoutes): void {
  // Not awaited, so a slow hook doesn't hold up the routing. The hook's synchronous part still
  // runs first, and showToRawHook catches what it throws or rejects with, so no unhandled
  // rejection comes of it.
  void showToRawHook(message, routes);
  if (isAgentTelemetryMessage(message)) {
    routes.telemetry.track("agent", { event_name: message.event_name, properties: message.properties });
    return;
  }
  // The two checks are independent, not alternatives: a failed plugin check is the normal case for
  // a supervisor event.
  const pluginEvent = check(SupervisorPluginEventMessage, message);
  if (pluginEvent.ok) routePluginEvent(pluginEvent.value, routes);
  const supervisorEvent = check(SupervisorEventMessage, message);
  if (supervisorEvent.ok) routeSupervisorEvent(supervisorEvent.value.payload, routes);
}

async function showToRawHook(message: unknown, { onRawAgentMessage, log }: AgentMessageRoutes): Promise<void> {
  try {
    await onRawAgentMessage(message);
  } catch (error) {
    // The error's text may hold an authorization address.
    log.error("[agent-setup] failed to handle raw agent message:", { errorType: errorName(error) });
  }
}

function routePluginEvent({ payload }: SupervisorPluginEventMessage, routes: AgentMessageRoutes): void {
  const { event, runtimeInstanceId } = payload;
  const ready = routes.readiness.current;
  // Both comparisons are needed. The instance id drops events of a runtime that has been replaced;
  // the context drops those of a runtime that is still the ready one although the session has
  // moved to another company.
  if (ready?.runtimeInstanceId === runtimeInstanceId && isSameContext(ready.agentContext, routes.getReadyContext())) {
    const { contextLifecycleGeneration } = ready;
    forward(IpcChannels.AGENT_PLUGIN_EVENT, event.type, { event, contextLifecycleGeneration }, routes);
    return;
  }
  routes.log.debug("[agent-setup] dropped stale plugin runtime event", {
    isContextReady: ready !== null,
    runtimeInstanceId,
    readyRuntimeInstanceId: ready?.runtimeInstanceId ?? null,
  });
}

function routeSupervisorEvent(event: SupervisorEvent, routes: AgentMessageRoutes): void {
  const { readiness, log } = routes;
  log.info("[agent-setup:event] supervisor event payload type:", event.type, { contextReady: !!readiness.current });
  if (isSkillSyncEvent(event)) forward(IpcChannels.AGENT_SKILL_SYNC, event.type, event, routes);
  // A skill sync event without a phase has been forwarded and is finished here. The rest of the
  // method reads fields that belong to lifecycle events.
  if (!("phase" in event)) return;
  recordSwitchProgress(event, routes);
  if (event.type === "context.runtime.cleanup_failed") reportFailedCleanup(event, routes);
  // Readiness takes in the event before onAgentMoved is called, so that code which reacts to the
  // move doesn't run ahead of it.
  readiness.follow(event);
  if (MOVES.has(event.type)) routes.agentContext.onAgentMoved();
}

function isSkillSyncEvent(event: SupervisorEvent): event is SkillSyncEvent {
  return event.type.startsWith("skill.sync.");
}

function forward<Name extends "agent:plugin-event" | "agent:skill-sync">(
  channel: Name,
  eventType: string,
  payload: PayloadOf<Name>,
  { shell, broadcast, log }: AgentMessageRoutes,
): void {
  log.debug(`[broadcast] ${channel} [${eventType}] to ${shell.windows.all().length} windows`);
  broadcast(channel, payload, { quiet: true });
}

function recordSwitchProgress(event: ContextLifecycleEvent, { companySwitchDiagnostics }: HostSurroundings): void {
  const { type, targetContext, currentContext, operationId, phase, error, runtimeInstanceId } = event;
  const attempt = companySwitchDiagnostics.current();
  if (!attempt || !type.startsWith("context.switch.")) return;
  // Either side may name the company. For an attempt to reach "bolt", an event from "acme" to
  // "bolt" counts, and so does one whose current context is already "bolt"; one from "acme" to
  // "cora" is left out.
  if (![targetContext?.companyId, currentContext?.companyId].includes(attempt.targetCompanyId)) return;
  const details = { agentOperationId: operationId, agentPhase: phase, agentError: error, runtimeInstanceId };
  companySwitchDiagnostics.record(type, details);
}

function reportFailedCleanup(event: ContextLifecycleEvent, { log, reporter }: HostSurroundings): void {
  const { operationId, currentContext, targetContext, reason, error } = event;
  const context = {
    operationId,
    sourceCompanyId: currentContext?.companyId,
    targetCompanyId: targetContext?.companyId,
    reason,
    errorCode: error?.code,
    errorMessage: error?.message,
  };
  log.error("[agent-setup] detached tenant runtime cleanup failed", context);
  // The event's own message is preferred, and the fixed text stands in when it has no error. The
  // operation id serves as the occurrence id, which ties the report to that one cleanup.
  reporter.report(new Error(error?.message ?? "Tenant runtime cleanup failed"), {
    component: "agent",
    operation: "context_cleanup",
    stage: "detached_teardown",
    code: "CONTEXT_RUNTIME_CLEANUP_FAILED",
    kind: "state_failure",
    occurrenceId: operationId,
    context,
  });
  log.error("[telemetry] tenant_switch_cleanup_failed", context);
}
