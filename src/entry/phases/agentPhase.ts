import { createLogExporter, registerLogExportIpc } from "../../main/telemetry/export/createLogExporter.ts";
import type { MainCore } from "../mainCore.ts";
import type { AuthServices } from "./authPhase.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";

export type AgentServices = Awaited<ReturnType<typeof runAgentPhase>>;

/** The agent's host isn't connected yet. It is started here and put into `core.agentRef`. */
export async function runAgentPhase(core: MainCore, _services: InfrastructureServices & AuthServices) {
  registerLogExportIpc(core.ipcRegistry, createLogExporter(core));
  return {};
}
