/*
 * Declares the control actions for MCP servers by combining a few small records: the server's id,
 * the proof for a change, and the configuration. Both actions that take a configuration put the
 * OAuth header rule around the finished record.
 */
import { nonBlankText, positiveInteger, strictRecord, withRules } from "../checkKit.ts";
import { McpAuthentication, McpTransport, oauthOwnsAuthorizationHeader } from "../mcp/mcpConnection.ts";
import { McpOperationAccepted, McpServerInstallResult, McpServerPage, McpServerStatus } from "../mcp/mcpServers.ts";
import * as z from "../z.ts";
import { ControlPaging } from "./listParams.ts";
import { operation } from "./operation.ts";

const server = strictRecord({ serverId: nonBlankText });
/** The same key with the same input is a retry of the same operation. */
const idempotencyKey = nonBlankText;
/**
 * A change names the configuration revision it expects, besides its retry key. `refresh` leaves
 * the revision out.
 */
const change = server.extend({ idempotencyKey, expectedConfigRevision: positiveInteger });
/**
 * The rule isn't attached here, because `update` needs the bare fields to make each one optional.
 * An update without `authentication` then passes the rule at once.
 */
const configuration = strictRecord({
  name: nonBlankText.optional(),
  transport: McpTransport,
  authentication: McpAuthentication,
});

export const mcpOperations = {
  create: operation(
    withRules(configuration.extend({ idempotencyKey }), oauthOwnsAuthorizationHeader),
    McpServerInstallResult,
    "INVALID_STATE",
  ),
  get: operation(server, McpServerStatus, "NOT_FOUND"),
  update: operation(
    withRules(
      change.extend({ ...configuration.partial().shape, enabled: z.boolean().optional() }),
      oauthOwnsAuthorizationHeader,
    ),
    McpOperationAccepted,
    "NOT_FOUND",
    "INVALID_STATE",
  ),
  setEnabled: operation(change.extend({ enabled: z.boolean() }), McpOperationAccepted, "NOT_FOUND", "INVALID_STATE"),
  refresh: operation(server.extend({ idempotencyKey }), McpOperationAccepted, "NOT_FOUND", "INVALID_STATE"),
  delete: operation(change, McpOperationAccepted, "NOT_FOUND", "INVALID_STATE"),
  list: operation(ControlPaging, McpServerPage),
};
