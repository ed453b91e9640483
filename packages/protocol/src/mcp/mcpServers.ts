/*
 * Describes MCP servers as data: the state of one server, a page of them, the operations that
 * change them and the answers to a change or an install. The schemas build on each other:
 * McpErrorCode goes into McpOperation, that into McpServerStatus as `activeOperation`, and the
 * status into pages and install results. A schema and its type share one name, so one import gives
 * both the runtime check and the static type.
 */
import { nonBlankText, nonNegativeInteger, positiveInteger, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { McpBindingTarget, McpOAuthMode, McpTransport } from "./mcpConnection.ts";

export const McpErrorCode = z.enum([
  "MCP_CONNECTION_UNAVAILABLE",
  "MCP_CATALOG_UNAVAILABLE",
  "MCP_CONFIGURATION_INVALID",
  "MCP_AUTHENTICATION_CONFLICT",
  "MCP_OAUTH_REQUIRED",
  "MCP_OPERATION_NOT_FOUND",
  "MCP_OPERATION_SUPERSEDED",
  "MCP_SERVER_NOT_FOUND",
  "MCP_SERVER_CONFIGURATION_CONFLICT",
  "MCP_AGENT_CONFIGURATION_CHANGED",
  "MCP_OPERATION_IDEMPOTENCY_CONFLICT",
  "MCP_TRANSPORT_PROBE_FAILED",
  "MCP_OAUTH_MODE_NOT_SUPPORTED",
  "MCP_OAUTH_CLIENT_CONFIGURATION_REQUIRED",
  "MCP_OAUTH_TOKEN_ENDPOINT_AUTH_METHOD_UNSUPPORTED",
  "MCP_OAUTH_CLIENT_PROVISIONING_REQUIRED",
  "MCP_OAUTH_CLIENT_SECRET_EXPIRED",
  "MCP_CATALOG_STALE",
  "MCP_TOOL_SCHEMA_CHANGED",
  "MCP_TOOL_NOT_FOUND",
  "MCP_SERVER_AUTH_FAILED",
  "MCP_SERVER_DISABLED",
  "MCP_ADAPTER_NOT_REGISTERED",
]);
export type McpErrorCode = z.infer<typeof McpErrorCode>;

/**
 * Keeps a binding's target and name but has no field for its value. The records below take it by
 * shorthand, so this constant's name is also the field's name in the data, and renaming it changes
 * the format.
 */
const staticBindingFields = z.array(strictRecord({ target: McpBindingTarget, name: nonBlankText })).optional();

/** A stored server's authentication, without any value or secret. */
export const McpAuthenticationSummary = taggedBy("kind", [
  strictRecord({ kind: z.literal("none"), staticBindingFields }),
  strictRecord({ kind: z.literal("oauth"), mode: McpOAuthMode, staticBindingFields }),
]);
export type McpAuthenticationSummary = z.infer<typeof McpAuthenticationSummary>;

/**
 * Taken by shorthand as a field below. Only McpOperation makes it optional, so an operation can be
 * reported without a server ID.
 */
const serverId = nonBlankText;

/** One change of a server, which may still be going on. */
export const McpOperation = strictRecord({
  operationId: nonBlankText,
  serverId: serverId.optional(),
  kind: z.enum([
    "create",
    "configure",
    "probe",
    "refresh",
    "set_enabled",
    "delete",
    "begin_oauth",
    "complete_oauth",
    "import",
  ]),
  status: z.enum(["accepted", "running", "succeeded", "failed", "superseded"]),
  code: McpErrorCode.optional(),
  retryable: z.boolean().optional(),
});
export type McpOperation = z.infer<typeof McpOperation>;

export const McpNextAction = z.enum(["configure", "begin_oauth", "complete_oauth", "refresh", "retry", "none"]);
export type McpNextAction = z.infer<typeof McpNextAction>;

/**
 * Nullable fields must still be present: a server without a running change has `activeOperation:
 * null`, not a missing key. The schema ties none of the three `…Status` fields to another, so a
 * reader cannot derive one from the others.
 */
export const McpServerStatus = strictRecord({
  serverId,
  name: nonBlankText,
  enabled: z.boolean(),
  /** A change repeats it as `expectedConfigRevision`. */
  configRevision: positiveInteger,
  transport: McpTransport,
  authentication: McpAuthenticationSummary,
  authStatus: z.enum(["unknown", "not_required", "pending", "authenticated", "expired", "failed"]),
  connectionStatus: z.enum(["unknown", "connecting", "available", "unavailable"]),
  catalogStatus: z.enum(["fresh", "refreshing", "stale", "unavailable"]),
  activeGenerationId: nonBlankText.nullable(),
  activeOperation: McpOperation.nullable(),
  nextAction: McpNextAction,
  lastError: McpErrorCode.nullable(),
});
export type McpServerStatus = z.infer<typeof McpServerStatus>;

/**
 * An empty list is still page 1 with `total` 0, since `page` and `pageSize` must be positive. The
 * schema does not compare the length of `items` with either number.
 */
export const McpServerPage = strictRecord({
  items: z.array(McpServerStatus),
  page: positiveInteger,
  pageSize: positiveInteger,
  total: nonNegativeInteger,
});
export type McpServerPage = z.infer<typeof McpServerPage>;

export const McpOperationAccepted = strictRecord({ serverId, operation: McpOperation });
export type McpOperationAccepted = z.infer<typeof McpOperationAccepted>;

/**
 * Only the accepted form has an `operation`; the other two carry the server's status instead.
 * `serverId` must be given in each form, while McpServerSetupResult copies it out of `server`.
 */
export const McpServerInstallResult = taggedBy("status", [
  McpOperationAccepted.extend({ status: z.literal("accepted") }),
  strictRecord({ status: z.literal("already_installed"), serverId, server: McpServerStatus }),
  strictRecord({
    status: z.literal("confirmation_required"),
    serverId,
    server: McpServerStatus,
    reason: z.literal("authentication_replacement"),
  }),
]);
export type McpServerInstallResult = z.infer<typeof McpServerInstallResult>;
