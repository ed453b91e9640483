import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import type { McpAuthentication, McpTransport } from "@korvane/protocol";
import serverScript from "../../../catalog/sampleMcpServer.mjs?raw";
import type { Scene } from "../Scene.ts";

/** A server that the scenario sets up, and the call that it makes there. */
export interface McpSample {
  name: string;
  transport: McpTransport;
  authentication: McpAuthentication;
  /** Puts in place what the server needs to start. */
  provide?(): void;
  tool: string;
  args: Record<string, unknown>;
  tell(result: Record<string, unknown>): string;
}

export function localSample({ addresses: { home }, say }: Scene): McpSample | undefined {
  if (!home) return undefined;
  // The agent may run from a bundle, so the script travels as text.
  const script = join(home, "dev", "sample-mcp-server.mjs");
  return {
    name: "Sample shop",
    transport: { kind: "stdio", command: process.execPath, args: [script] },
    authentication: { kind: "none" },
    provide: () => replaceFileSync(script, serverScript),
    tool: "check_stock",
    args: { sku: "FLASK-500" },
    tell: ({ sku, units, days }) =>
      say(
        `The MCP server is set up and answers: **${units}** units of ${sku} are in stock, enough for ${days} days. _These are sample figures._`,
        `MCP 服务已就绪并返回了结果：${sku} 库存 **${units}** 件，可售 ${days} 天。_以上为示例数据。_`,
      ),
  };
}

/** The protected server of the local services. */
export function protectedSample({ addresses: { gatewayOrigin }, say }: Scene): McpSample | undefined {
  if (!gatewayOrigin) return undefined;
  return {
    name: "Sample orders",
    transport: { kind: "streamable-http", url: `${gatewayOrigin.replace(/\/+$/, "")}/mcp` },
    authentication: { kind: "oauth", mode: "authorization_code_pkce", clientProvisioning: "dcr" },
    tool: "count_open_orders",
    args: {},
    tell: ({ company, openOrders }) =>
      say(
        `The MCP server is authorized and answers: ${company} has **${openOrders}** open orders. _These are sample figures._`,
        `MCP 服务已授权并返回了结果：${company} 有 **${openOrders}** 个待处理订单。_以上为示例数据。_`,
      ),
  };
}
