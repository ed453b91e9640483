import type { McpErrorCode } from "@korvane/protocol";
import type { Wording } from "../../ground/model/wording.ts";

const SENTENCES = {
  MCP_CONNECTION_UNAVAILABLE: ["The MCP server can't be reached.", "无法连接 MCP 服务。"],
  MCP_CATALOG_UNAVAILABLE: ["The MCP server didn't list its tools.", "MCP 服务未能列出工具。"],
  MCP_CONFIGURATION_INVALID: ["The MCP server can't be set up like this.", "MCP 服务的配置无效。"],
  MCP_OAUTH_REQUIRED: ["The MCP server needs the user's authorization.", "MCP 服务需要用户授权。"],
  MCP_OPERATION_NOT_FOUND: ["There is no such operation, draft or attempt.", "找不到该操作、草稿或授权请求。"],
  MCP_OPERATION_SUPERSEDED: ["The MCP server was changed meanwhile.", "MCP 服务在此期间已被修改。"],
  MCP_SERVER_NOT_FOUND: ["There is no such MCP server.", "找不到该 MCP 服务。"],
  MCP_SERVER_CONFIGURATION_CONFLICT: [
    "This conflicts with the MCP servers as they are now.",
    "与 MCP 服务的当前配置冲突。",
  ],
  MCP_OPERATION_IDEMPOTENCY_CONFLICT: ["This key was used for another request.", "该请求键已用于其他请求。"],
  MCP_TRANSPORT_PROBE_FAILED: ["No MCP server answers at this address.", "该地址没有 MCP 服务响应。"],
  MCP_OAUTH_MODE_NOT_SUPPORTED: ["The MCP server can't be authorized this way.", "MCP 服务不支持这种授权方式。"],
  MCP_OAUTH_CLIENT_CONFIGURATION_REQUIRED: [
    "The OAuth client's id and secret have to be given again.",
    "需要重新提供 OAuth 客户端的 ID 和密钥。",
  ],
  MCP_OAUTH_TOKEN_ENDPOINT_AUTH_METHOD_UNSUPPORTED: [
    "The authorization server doesn't take this kind of client authentication.",
    "授权服务不支持这种客户端认证方式。",
  ],
  MCP_OAUTH_CLIENT_PROVISIONING_REQUIRED: [
    "The authorization server needs a client that was registered beforehand.",
    "授权服务需要预先注册的客户端。",
  ],
  MCP_TOOL_SCHEMA_CHANGED: ["The tool takes other arguments now.", "该工具的参数已变化。"],
  MCP_TOOL_NOT_FOUND: ["The MCP server no longer has this tool.", "MCP 服务已不再提供该工具。"],
  MCP_SERVER_AUTH_FAILED: ["The credentials are missing or were refused.", "凭据缺失或已被拒绝。"],
  MCP_SERVER_DISABLED: ["The MCP server is switched off.", "MCP 服务已停用。"],
} satisfies Partial<Record<McpErrorCode, [english: string, chinese: string]>>;

export type McpFailureCode = keyof typeof SENTENCES;

export interface McpProblem {
  code: McpFailureCode;
  /** What exactly went wrong, for the model. It holds no secret, but may quote a server: it is never logged. */
  detail?: string;
}

export class McpFailure extends Error implements McpProblem {
  constructor(
    readonly code: McpFailureCode,
    readonly detail?: string,
  ) {
    super(code);
  }
}

/** The server no longer knows our session: it hasn't carried out the call, and may take it in a new one. */
export class SessionEnded extends McpFailure {
  constructor(detail: string) {
    super("MCP_CONNECTION_UNAVAILABLE", detail);
  }
}

/** The same request may work later, with nothing changed. */
export const isPassing = (code: McpErrorCode) =>
  code === "MCP_CONNECTION_UNAVAILABLE" || code === "MCP_CATALOG_UNAVAILABLE";

export function explain({ code, detail }: McpProblem, say: Wording): string {
  const [english, chinese] = SENTENCES[code];
  return `${code}: ${say(english, chinese)}${detail ? ` (${detail})` : ""}`;
}

/** For a tool, whose error's message is all that the model and the user get. */
export const explained = (error: unknown, say: Wording) =>
  error instanceof McpFailure ? new Error(explain(error, say)) : error;
