/*
 * Pins down which setup requests pass and the exact issues that the others get. The first table
 * runs the setup tool's input, which may be incomplete; the second runs complete requests, stored
 * drafts and the control operation for creating a server, whose rules differ. The remaining tests
 * cover the unquoting of values, the descriptions in the JSON schema and the `serverId` that a
 * result gains while it is checked.
 */
import { expect, test } from "vitest";
import { type Check, checked } from "../checkKit.ts";
import { mcpOperations } from "../control/mcpOperations.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { sampleControlParams } from "../testing/sampleControlParams.ts";
import * as z from "../z.ts";
import type { McpServerStatus } from "./mcpServers.ts";
import { McpServerSetupDraft, McpServerSetupRequest, McpServerSetupToolInput } from "./mcpSetupRequests.ts";
import { McpServerSetupResult } from "./mcpSetupResults.ts";

const url = "https://tools.example/mcp";
/**
 * `fields` is spread last, so a row could also replace the action or the key. The action is a
 * plain string here, so a misspelt one shows as a failing check and not as a type error.
 */
const setup = (action: string, fields: object = {}) => ({ action, idempotencyKey: "k", ...fields });
const oauth = { kind: "oauth", mode: "device_code", clientProvisioning: "dcr" };
/**
 * Valid without a `clientAuthMethod`: the draft row below reports nothing but the secret, and the
 * row that adds the method `none` fails for that method alone.
 */
const ownClient = { ...oauth, clientProvisioning: "preconfigured", clientId: "c", clientSecret: "s" };
/**
 * The name in capitals shows that the header is recognised in this spelling too. With OAuth the
 * binding is refused; with kind `none` the same binding passes.
 */
const staticBindings = [{ target: "http-header", name: "AUTHORIZATION", value: "x" }];
const headerIssue = "authentication.staticBindings: OAuth cannot be combined with an Authorization header";

// Each row holds an input and its complete list of issues as `path: message`, so an extra issue
// fails a row just as a missing one does. Order counts as well: `name` comes before `enabled`
// because the preflight rule walks the fields in the schema's order.
test.each<[object, string[]]>([
  [setup("preflight", { url }), []],
  [
    setup("preflight", { url, name: "n", enabled: false }),
    ["name: name is not valid for mcp setup preflight", "enabled: enabled is not valid for mcp setup preflight"],
  ],
  [setup("preflight"), ["url: url is required for mcp setup preflight"]],
  [setup("list", { url }), ["url: url is valid only for mcp setup preflight"]],
  [setup("configure"), ["serverId: configure requires serverId or setupId"]],
  [setup("configure", { setupId: "d" }), []],
  [
    setup("configure", { setupId: "d", expectedConfigRevision: 3 }),
    ["expectedConfigRevision: expectedConfigRevision is not valid when configuring a setup"],
  ],
  [
    setup("delete"),
    [
      "serverId: serverId is required for existing Server changes",
      "expectedConfigRevision: expectedConfigRevision is required for existing Server changes",
    ],
  ],
  [setup("create", { transport: { kind: "auto", url } }), []],
  [
    setup("configure", { setupId: "d", transport: { kind: "auto", url } }),
    ["transport: auto transport is valid only for mcp setup create"],
  ],
  [
    setup("create", { transport: { kind: "sse", url: "ftp://tools.example" } }),
    ["transport.url: MCP url must use http or https protocol"],
  ],
  [setup("create", { authentication: { ...oauth, staticBindings } }), [headerIssue]],
  [setup("create", { authentication: { kind: "none", staticBindings } }), []],
  [
    setup("create", { authentication: { ...ownClient, clientAuthMethod: "none" } }),
    [
      "authentication.clientAuthMethod: preconfigured OAuth clients with a secret cannot use token endpoint auth method none",
    ],
  ],
])("the setup tool's input %j", (input, issues) => {
  expect(issuesOf(McpServerSetupToolInput, input)).toEqual(issues);
});

// An issue about the whole record has an empty path, so its text starts with the colon. The
// configure row with `setupId` passes as tool input above but fails here, because a complete
// request cannot put `setupId` in place of `serverId`. `%#` puts the row's index into the title.
test.each<[Check, object, string[]]>([
  [McpServerSetupRequest, setup("create"), [": mcp setup create requires transport and authentication"]],
  [McpServerSetupRequest, setup("import", { config: {} }), [": mcp setup import requires format and config"]],
  [
    McpServerSetupRequest,
    setup("configure", { setupId: "d" }),
    ["serverId: serverId is required", "expectedConfigRevision: expectedConfigRevision is required"],
  ],
  [McpServerSetupRequest, setup("complete_oauth", { serverId: "s" }), ["oauthAttemptId: oauthAttemptId is required"]],
  [
    McpServerSetupDraft,
    setup("create", { authentication: ownClient }),
    ["authentication.clientSecret: clientSecret is input-only and cannot be stored in a setup draft"],
  ],
  [
    mcpOperations.create.params,
    { ...sampleControlParams.mcp.create, authentication: { ...oauth, staticBindings } },
    [headerIssue],
  ],
])("whole requests, drafts and control params have rules of their own (%#)", (record, given, issues) => {
  expect(issuesOf(record, given)).toEqual(issues);
});

// `serverId` stays the text "7" although it looks like a number, because unquoting goes by field.
// `args: []` is not in the input; the check of the transport adds it.
test("values that the model put in quotes are read, when they are plain", () => {
  const quoted = {
    serverId: "7",
    expectedConfigRevision: "3",
    enabled: "false",
    transport: '{"kind":"stdio","command":"node"}',
  };
  expect(checked(McpServerSetupToolInput, setup("update", quoted))).toEqual(
    setup("update", {
      serverId: "7",
      expectedConfigRevision: 3,
      enabled: false,
      transport: { kind: "stdio", command: "node", args: [] },
    }),
  );
  // Near misses stay text and then fail at their own field: `TRUE` is not in lower case, `{` is
  // not complete JSON and `1a` is not all digits.
  expect(failingPathsOf(McpServerSetupToolInput, setup("list", { enabled: "TRUE", config: "{", page: "1a" }))).toEqual([
    "enabled",
    "config",
    "page",
  ]);
});

// The tool's input is wrapped in a preprocessing step and in rules; the fields' descriptions must
// still come through both.
test("the model gets the fields' descriptions", () => {
  expect(z.toJSONSchema(McpServerSetupToolInput, { io: "input" }).properties?.page).toMatchObject({
    description: "One-based page number for list; defaults to 1.",
  });
});

// The input has no `serverId` of its own beside `server`. The expected "s" is copied from
// `server.serverId` during the check.
test("a result about a server that is already there names it", () => {
  const server: McpServerStatus = {
    serverId: "s",
    name: "Tools",
    enabled: true,
    configRevision: 1,
    transport: { kind: "sse", url },
    authentication: { kind: "none" },
    authStatus: "not_required",
    connectionStatus: "available",
    catalogStatus: "fresh",
    activeGenerationId: null,
    activeOperation: null,
    nextAction: "none",
    lastError: null,
  };
  expect(checked(McpServerSetupResult, { status: "already_installed", server })).toEqual({
    status: "already_installed",
    server,
    serverId: "s",
  });
});
