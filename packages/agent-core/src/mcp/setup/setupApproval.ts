import { isEqual } from "es-toolkit";
import type { Wording } from "../../model/wording.ts";
import { type Operation, operationOn } from "../../tools/Tool.ts";
import type { ServerConfiguration } from "../McpServers.ts";
import type { McpServer } from "../McpServerTable.ts";

/** What a server runs or contacts, and what it is given. */
export type Reach = Omit<ServerConfiguration, "enabled">;

/**
 * A command needs approval when it, or its environment, is new, or when it is switched on again. So does a new address
 * for a server that exists: its secrets and the calls that the user allows would go there.
 */
export function reachOfChange(server: McpServer, changes: Partial<ServerConfiguration>): Reach[] {
  const { name = server.name, transport = server.transport, authentication = server.authentication } = changes;
  const startsAnew = Boolean(changes.authentication) || (changes.enabled && !server.enabled);
  const needsApproval = !isEqual(transport, server.transport) || (transport.kind === "stdio" && startsAnew);
  return needsApproval ? [{ name, transport, authentication }] : [];
}

export function approvalOf(servers: Reach[], say: Wording): Operation | undefined {
  if (servers.length === 0) return undefined;
  const title = servers.some(({ transport }) => transport.kind === "stdio")
    ? say("Run an MCP server on this computer", "在本机运行 MCP 服务")
    : say("Connect an MCP server to another address", "将 MCP 服务连接到其他地址");
  const targets = servers.flatMap((server) => operationOn(title, server.name ?? "MCP", rowsOf(server, say)).targets);
  return { title, targets };
}

function rowsOf({ transport, authentication }: Reach, say: Wording) {
  const given = (authentication.staticBindings ?? []).map(({ name }) => name).join(", ");
  const rows: [key: string, name: string, value: string][] =
    transport.kind === "stdio"
      ? [
          ["command", say("Command", "命令"), [transport.command, ...transport.args].map(quoted).join(" ")],
          ["cwd", say("Folder", "目录"), transport.cwd ?? ""],
          ["variables", say("Environment variables", "环境变量"), given],
        ]
      : [
          ["url", say("Address", "地址"), transport.url],
          ["credentials", say("Credentials sent", "将发送的凭据"), given],
        ];
  return rows.filter(([, , value]) => value);
}

/** So that the user sees where one argument ends and the next begins. */
const quoted = (word: string) => (/^[\w@%+=:,./\\-]+$/.test(word) ? word : JSON.stringify(word));
