/*
 * Defines what the setup tool answers: one record per outcome, told apart by `status`, with
 * servers, operations and error codes reused from the server schemas. OAuth attempts and the
 * preflight report are schemas of their own that go into these answers. Two outcomes about an
 * existing server are transformed while they are checked, so what comes out has one field more
 * than what went in.
 */
import { nonBlankText, oneOf, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { McpOAuthMode, McpUrl } from "./mcpConnection.ts";
import { McpErrorCode, McpNextAction, McpOperation, McpServerPage, McpServerStatus } from "./mcpServers.ts";
import { McpOAuthAttemptStatus } from "./mcpSetupRequests.ts";

export const McpOAuthAttempt = strictRecord({
  attemptId: nonBlankText,
  status: McpOAuthAttemptStatus,
  code: McpErrorCode.optional(),
});
export type McpOAuthAttempt = z.infer<typeof McpOAuthAttempt>;

/**
 * Adds what the user needs to authorize on another device. The accepted result lists this form
 * before the plain attempt; an attempt without `userCode` or `verificationUri` fails here and is
 * left to the plain form.
 */
export const McpDeviceCodeAttempt = McpOAuthAttempt.extend({
  userCode: nonBlankText,
  verificationUri: McpUrl,
  verificationUriComplete: McpUrl.optional(),
});
export type McpDeviceCodeAttempt = z.infer<typeof McpDeviceCodeAttempt>;

/**
 * The key must be present even when no endpoint was found; null stands for that, not a missing
 * field.
 */
const endpoint = McpUrl.nullable();
/**
 * The list may be empty, but no name in it may be blank.
 */
const names = z.array(nonBlankText);

/** What a look at a remote endpoint found. */
export const McpPreflightReport = strictRecord({
  url: McpUrl,
  transport: strictRecord({
    status: z.enum(["confirmed", "indeterminate", "unavailable"]),
    kind: z.enum(["streamable-http", "sse"]).optional(),
  }),
  access: z.enum(["anonymous", "authentication_required", "access_denied", "indeterminate"]),
  oauth: strictRecord({
    status: z.enum(["discovered", "not_advertised", "unavailable", "indeterminate"]),
    authorizationServerUrl: endpoint,
    authorizationEndpoint: endpoint,
    tokenEndpoint: endpoint,
    registrationEndpoint: endpoint,
    responseTypes: names,
    grantTypes: names,
    pkceS256: z.boolean(),
    deviceAuthorizationEndpoint: endpoint,
    tokenEndpointAuthMethods: names,
  }),
  recommendation: strictRecord({
    authenticationKind: z.enum(["none", "oauth"]).nullable(),
    mode: McpOAuthMode.nullable(),
    clientProvisioning: z.enum(["dcr", "preconfigured"]).nullable(),
    confirmationRequired: z.boolean(),
  }),
  diagnostics: z.array(
    strictRecord({
      stage: z.enum(["transport", "protected_resource", "authorization_server"]),
      code: z.enum([
        "not_advertised",
        "authentication_required",
        "access_denied",
        "network_error",
        "server_error",
        "invalid_metadata",
        "protocol_not_supported",
        "unavailable",
      ]),
    }),
  ),
});
/**
 * The parts are not tied to each other: `transport.kind` may be missing whatever the status says,
 * so readers must handle that. Diagnostics consist of a stage and a code from fixed lists and have
 * no field for free text from the endpoint.
 */
export type McpPreflightReport = z.infer<typeof McpPreflightReport>;

/**
 * Copies the ID up from `server`, so the two cannot differ: a server with ID "s" gives `serverId:
 * "s"`. The sender leaves the field out, and it is written last so that it prevails over the
 * spread.
 */
const withServerId = <Result extends { server: McpServerStatus }>(result: Result) => ({
  ...result,
  serverId: result.server.serverId,
});

/** What the setup tool answers the model. */
export const McpServerSetupResult = taggedBy("status", [
  strictRecord({ status: z.literal("preflight"), preflight: McpPreflightReport }),
  strictRecord({
    status: z.literal("accepted"),
    serverId: nonBlankText.optional(),
    operation: McpOperation.optional(),
    oauthAttempt: oneOf([McpDeviceCodeAttempt, McpOAuthAttempt]).optional(),
  }),
  strictRecord({ status: z.literal("completed"), server: McpServerStatus, operation: McpOperation.optional() }),
  strictRecord({ status: z.literal("already_installed"), server: McpServerStatus }).transform(withServerId),
  strictRecord({
    status: z.literal("confirmation_required"),
    server: McpServerStatus,
    reason: z.literal("authentication_replacement"),
  }).transform(withServerId),
  strictRecord({
    status: z.literal("needs_input"),
    setupId: nonBlankText,
    operation: McpOperation,
    nextAction: McpNextAction,
  }),
  strictRecord({
    status: z.literal("imported"),
    operation: McpOperation,
    items: z.array(
      strictRecord({
        sourceName: nonBlankText.optional(),
        status: z.enum(["accepted", "failed", "already_installed", "confirmation_required"]),
        serverId: nonBlankText.optional(),
        code: McpErrorCode.optional(),
      }),
    ),
  }),
  McpServerPage.extend({ status: z.literal("list") }),
]);
/**
 * The type after the check, so the `already_installed` and `confirmation_required` forms include
 * the `serverId` that withServerId adds.
 */
export type McpServerSetupResult = z.infer<typeof McpServerSetupResult>;
