/*
 * Assembles the bridge from one client that talks to the agent and one handoff that gets the
 * client its port. The agent and dashboard objects work through that client, the others through
 * channels of the main process. All are exposed before the port is requested, and agent requests
 * made until it arrives wait in a queue.
 */
import type { BridgeShell } from "@korvane/shell/bridge";
import type { Logger } from "#shared/logging/Logger.ts";
import { AgentPortClient } from "./AgentPortClient.ts";
import { createAgentApi, createDashboardApis } from "./agentApis.ts";
import { createAuthApi } from "./authApi.ts";
import { createBrowserModeApi } from "./browserModeApi.ts";
import { createDesktopApi, createFilePreviewApi } from "./desktopApis.ts";
import { createLocalDataApis, createWorkspaceApi } from "./localDataApis.ts";
import { mainChannels } from "./mainChannels.ts";
import { PortHandoff } from "./PortHandoff.ts";
import { createSystemApis } from "./systemApis.ts";

/** Everything that a page finds on `window`. */
export type PageApis = ReturnType<typeof startBridge>;

/** Gives the page its objects, then asks the main process for this window's port to the agent. */
export function startBridge(shell: BridgeShell, log: Logger) {
  const main = mainChannels(shell);
  const client = new AgentPortClient(log);
  const handoff = new PortHandoff(client, main, log);
  const apis = {
    browserModeAPI: createBrowserModeApi(main),
    desktopAPI: createDesktopApi(main, shell),
    ...createLocalDataApis(main),
    authAPI: createAuthApi(main),
    workspaceAPI: createWorkspaceApi(main),
    filePreviewAPI: createFilePreviewApi(main),
    agentAPI: createAgentApi(client, handoff, main, log),
    ...createDashboardApis(client),
    ...createSystemApis(main),
  };
  // The keys become the names that pages see. The spread groups bring their own keys, so a
  // repeated name would silently replace the earlier object.
  for (const [name, api] of Object.entries(apis)) shell.expose(name, api);
  handoff.reconnectPort();
  return apis;
}
