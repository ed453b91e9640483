import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import type { Feature } from "../Feature.ts";
import { catalogTools, type RemoteTool } from "./catalogTools.ts";
import { McpConnections } from "./connection/McpConnections.ts";
import { McpOperations } from "./McpOperations.ts";
import { McpServers } from "./McpServers.ts";
import { McpServerTable } from "./McpServerTable.ts";
import { mcpHandlers } from "./mcpHandlers.ts";
import { mcpRemoteTools } from "./mcpRemoteTools.ts";
import { Authorizations } from "./oauth/Authorizations.ts";
import { Grants } from "./oauth/Grants.ts";
import { McpSetup } from "./setup/McpSetup.ts";
import { mcpSetupTool } from "./setup/mcpSetupTool.ts";
import { ToolPresentations } from "./ToolPresentations.ts";

/** The user's MCP servers. None is started, and the MCP library isn't loaded, before a server is changed or used. */
export function mcpFeature(services: TurnServices, otherRemoteTools: RemoteTool[]): Feature {
  const presentations = new ToolPresentations(services, () => ({ servers: table.all(), others: otherRemoteTools }));
  const table: McpServerTable = new McpServerTable(services.store, services.secrets, () => presentations.update());
  const grants = new Grants(services, table);
  const connections = new McpConnections(services, table, grants);
  const parts = { table, grants, connections, operations: new McpOperations(services) };
  const servers = new McpServers(services, parts);
  const authorizations = new Authorizations(services, parts);
  const setup = new McpSetup(services, { ...parts, servers, authorizations });
  const remoteTools = () => [...otherRemoteTools, ...table.all().flatMap((it) => mcpRemoteTools(it, connections))];
  return {
    tools: [mcpSetupTool(setup, services.secrets), ...catalogTools(remoteTools, services.tools)],
    handlers: { mcp: mcpHandlers(servers, services.store), toolPresentation: { get: () => presentations.get() } },
    start: () => services.main.authorizations.listen((callback) => authorizations.claim(callback), services.life),
  };
}
