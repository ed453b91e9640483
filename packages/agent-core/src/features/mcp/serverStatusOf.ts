import type { McpAuthentication, McpAuthenticationSummary, McpNextAction, McpServerStatus } from "@korvane/protocol";
import type { ConnectionState } from "./connection/McpConnections.ts";
import { isPassing } from "./McpFailure.ts";
import type { McpServer } from "./McpServerTable.ts";

type AuthStatus = McpServerStatus["authStatus"];

interface Standing extends Pick<McpServerStatus, "activeOperation"> {
  hasLostSecrets: boolean;
  /** Counts only for a server with OAuth. */
  authorization: AuthStatus;
  connection: ConnectionState;
}

export function serverStatusOf(server: McpServer, standing: Standing): McpServerStatus {
  const { id: serverId, name, enabled, configRevision, transport, catalog } = server;
  const { connection, activeOperation, hasLostSecrets } = standing;
  const lastError = hasLostSecrets ? "MCP_SERVER_AUTH_FAILED" : server.lastError;
  const idle = {
    connection: lastError ? "unavailable" : "unknown",
    catalog: catalog ? "stale" : "unavailable",
  } as const;
  return {
    serverId,
    name,
    enabled,
    configRevision,
    transport,
    activeOperation,
    lastError,
    authentication: summaryOf(server.authentication),
    authStatus: authStatusOf(server, standing),
    connectionStatus: connection === "closed" ? idle.connection : connection,
    catalogStatus: ({ closed: idle.catalog, connecting: "refreshing", available: "fresh" } as const)[connection],
    activeGenerationId: catalog?.generationId ?? null,
    nextAction: nextActionOf(server, standing),
  };
}

function summaryOf(authentication: McpAuthentication): McpAuthenticationSummary {
  const fields = (authentication.staticBindings ?? []).map(({ target, name }) => ({ target, name }));
  const bindings = fields.length > 0 && { staticBindingFields: fields };
  return authentication.kind === "none"
    ? { kind: "none", ...bindings }
    : { kind: "oauth", mode: authentication.mode, ...bindings };
}

function authStatusOf({ authentication, lastError }: McpServer, standing: Standing): AuthStatus {
  if (standing.hasLostSecrets) return "expired";
  if (lastError === "MCP_SERVER_AUTH_FAILED" && standing.authorization !== "pending") return "failed";
  if (authentication.kind === "oauth") return standing.authorization;
  return lastError === "MCP_OAUTH_REQUIRED" ? "failed" : "not_required";
}

function nextActionOf({ enabled, authentication, lastError, catalog }: McpServer, standing: Standing): McpNextAction {
  if (!enabled) return "none";
  if (standing.hasLostSecrets) return "configure";
  if (authentication.kind === "oauth") {
    if (standing.authorization === "pending") return "complete_oauth";
    const isSetUpWrongly = lastError?.startsWith("MCP_OAUTH_") && lastError !== "MCP_OAUTH_REQUIRED";
    if (isSetUpWrongly) return "configure";
    if (standing.authorization !== "authenticated" || lastError === "MCP_SERVER_AUTH_FAILED") return "begin_oauth";
  }
  if (standing.connection === "connecting") return "none";
  if (lastError === "MCP_OAUTH_REQUIRED") return "begin_oauth";
  if (lastError) return isPassing(lastError) ? "retry" : "configure";
  return catalog ? "none" : "refresh";
}
