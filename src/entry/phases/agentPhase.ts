/*
 * Brings up telemetry, log export and the agent host for a started session. Telemetry and the
 * record of troubles come first because the host factory needs both; then agentRef is started with
 * that factory and the agent's channels are registered. The factory builds a new host on each
 * call, while telemetry, troubles and the generation counter are shared by the hosts it makes.
 */
import { errorMessage } from "#shared/errorMessage.ts";
import { type AgentHost, createAgentHost } from "../../main/agent-host/AgentHost.ts";
import { AgentTroubles } from "../../main/agent-host/AgentTroubles.ts";
import { registerAgentIpc } from "../../main/agent-host/agentIpc.ts";
import { sidecarEnvironment } from "../../main/agent-host/environment/agentEnvironment.ts";
import { isSidecarEnabled, LangGraphSidecar } from "../../main/agent-host/langGraphSidecar.ts";
import {
  createTelemetryService,
  registerTelemetryIpc,
  type TelemetryService,
} from "../../main/telemetry/analytics/createTelemetryService.ts";
import { createLogExporter, registerLogExportIpc } from "../../main/telemetry/export/createLogExporter.ts";
import { builtFiles } from "../builtFiles.ts";
import type { MainCore } from "../mainCore.ts";
import type { AuthServices } from "./authPhase.ts";

export type AgentServices = Awaited<ReturnType<typeof runAgentPhase>>;

/** Ends once the agent is forked, not when it is ready. Its host is in `core.agentRef` from then on. */
export async function runAgentPhase(core: MainCore, services: AuthServices) {
  const { ipcRegistry, agentRef, mcpOAuth, paths, broadcast, log } = core;
  const { agentContext } = services.auth.coordinator;
  const troubles = new AgentTroubles({ korvaneHome: paths.korvaneHome, broadcast, log });
  const telemetry = startTelemetry(core, services);
  registerLogExportIpc(ipcRegistry, createLogExporter(core));
  agentRef.start(hostFactory(core, services, telemetry, troubles));
  registerAgentIpc(ipcRegistry, { agentRef, agentContext, troubles, paths, broadcast, log });
  // MCP links can arrive before there is an agent to send to. Sending is refused until the
  // supervisor is running, so one flush here may come too early, and onContextReady flushes again.
  mcpOAuth.flushPendingCallbacks();
  return { telemetry };
}

function startTelemetry(core: MainCore, { auth }: AuthServices) {
  const { shell, settings, diagnostics, ipcRegistry, firstWindowLoads, log } = core;
  const { device } = diagnostics;
  const telemetry = createTelemetryService({
    auth,
    analytics: settings.analytics,
    platform: shell.platform,
    device,
    log,
  });
  // Closes a circle: telemetry is built from auth, and auth can be given the service only
  // afterwards.
  auth.setTelemetryService(telemetry);
  registerTelemetryIpc(ipcRegistry, telemetry);
  // Not awaited: a slow identity service must not keep the window shut, and an event waits for the names by itself.
  const hydration = firstWindowLoads.then(() => auth.refreshTelemetryIdentity());
  // The refresh runs on its own, so its failure needs a handler here or it would become an
  // unhandled rejection. Telemetry is returned to the caller either way.
  hydration.catch((error) => log.warn("[telemetry] identity hydration failed", { reason: errorMessage(error) }));
  return telemetry;
}

function hostFactory(core: MainCore, { auth }: AuthServices, telemetry: TelemetryService, troubles: AgentTroubles) {
  const { shell, settings, paths, broadcast, browserMode, dataTransfer, mcpOAuth, log, reporter } = core;
  // Lies outside the factory, so the count carries over when one host is replaced by another;
  // inside, it would start at 0 again with each host.
  const contextLifecycleGenerationRef = { current: 0 };
  // The test tag arrives with each call and goes to both the host and its sidecar, so the two
  // agree on it.
  return (testTag: string | null): AgentHost => {
    const host = createAgentHost({
      shell,
      settings,
      broadcast,
      browserMode,
      log,
      reporter,
      companySwitchDiagnostics: core.diagnostics.companySwitchDiagnostics,
      entryPath: builtFiles.processEntry("agent"),
      env: process.env,
      now: Date.now,
      korvaneHome: paths.korvaneHome,
      sidecar: isSidecarEnabled(process.env, shell.app.isPackaged) ? createSidecar(core, auth, testTag) : null,
      getReadyContext: auth.getReadyContext,
      agentContext: auth.coordinator.agentContext,
      troubles,
      mainSupervisorIpcSurface: auth.mainSupervisorIpcSurface,
      telemetry,
      testTag,
      contextLifecycleGenerationRef,
      onRawAgentMessage: mcpOAuth.handleAgentMessage,
      // Pending callbacks are flushed first, so they don't have to wait for the profile trial,
      // which is awaited after them.
      async onContextReady() {
        mcpOAuth.flushPendingCallbacks();
        await dataTransfer.profileTrial.onAgentContextReady();
      },
      onContextFailed: () => dataTransfer.profileTrial.onAgentContextFailed(),
    });
    // Gives the new host the identity known at this moment, rather than leaving it to wait for the
    // next change of sign-in.
    host.syncErrorReportIdentity(auth.errorReportIdentity.getCurrent());
    return host;
  };
}

/**
 * Called only where isSidecarEnabled allows it; otherwise the host is given null in place of a
 * sidecar.
 */
function createSidecar(core: MainCore, auth: AuthServices["auth"], testTag: string | null): LangGraphSidecar {
  const { shell, settings, browserMode, log } = core;
  const { korvaneHome } = core.paths;
  return new LangGraphSidecar({
    processes: shell.processes,
    entryPath: builtFiles.graphStudio,
    env: sidecarEnvironment({ env: process.env, settings, shell, korvaneHome, testTag }),
    korvaneHome,
    mainSupervisorIpcSurface: auth.mainSupervisorIpcSurface,
    browserMode,
    log,
  });
}
