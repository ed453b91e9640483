/*
 * Defines one flat record for all setup actions and checks it at three levels of strictness. Tool
 * input first has its quoted values read and may then lack details, a draft may lack them too but
 * must not hold a client secret, and a complete request must have what its action needs. Nearly
 * every field is optional in the record itself, so the rule functions at the end decide what
 * belongs to which action. Each rule reports issues by field path instead of throwing, so one
 * check can name several problems at once.
 */
import {
  anyFields,
  isPlainObject,
  nonBlankText,
  positiveInteger,
  type ReportIssue,
  strictRecord,
  taggedBy,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { McpAuthentication, McpTransport, McpUrl, oauthOwnsAuthorizationHeader } from "./mcpConnection.ts";

export const McpSetupAction = z.enum([
  "create",
  "configure",
  "begin_oauth",
  "complete_oauth",
  "list",
  "import",
  "status",
  "update",
  "set_enabled",
  "refresh",
  "delete",
  "preflight",
]);
export type McpSetupAction = z.infer<typeof McpSetupAction>;
export const McpImportFormat = z.enum(["mcpServers", "claude-desktop", "cursor", "vscode"]);
export type McpImportFormat = z.infer<typeof McpImportFormat>;
export const McpOAuthAttemptStatus = z.enum(["pending", "authorized", "denied", "expired", "failed"]);
export type McpOAuthAttemptStatus = z.infer<typeof McpOAuthAttemptStatus>;

/**
 * Adds `auto` to the transports that a server can have. McpServerStatus uses McpTransport without
 * this addition, so `auto` is a wish in a request and has to be resolved to a real kind before a
 * status can show it.
 */
export const McpSetupTransport = taggedBy("kind", [
  ...McpTransport.options,
  strictRecord({
    kind: z.literal("auto").describe("Probe the remote endpoint to select a transport; valid only for create."),
    url: McpUrl.describe("HTTP(S) MCP endpoint to probe when creating the server."),
  }),
]);
export type McpSetupTransport = z.infer<typeof McpSetupTransport>;

/**
 * Shared by many fields: `describe` returns a new schema, so each field gets its own text and this
 * one stays as it is.
 */
const optionalText = nonBlankText.optional();

/**
 * Everything except the action and the key. preflightCarriesOnlyUrl goes through exactly these
 * fields, so a field added here is refused for preflight without further work. The descriptions
 * reach the model through the JSON schema of the tool's input, so they are part of the behaviour
 * and must change together with the rules.
 */
const setupDetails = strictRecord({
  setupId: optionalText.describe(
    "Draft ID returned by needs_input; use it with configure to continue that draft instead of creating another server.",
  ),
  serverId: optionalText.describe(
    "Required for an existing Server: configure (unless using setupId), update, set_enabled, refresh, delete, begin_oauth, and complete_oauth. Obtain it from list or status; do not guess it.",
  ),
  operationId: optionalText.describe(
    "Operation ID returned by an accepted operation; use with status to inspect that operation.",
  ),
  expectedConfigRevision: positiveInteger
    .optional()
    .describe(
      "Required for configuring an existing Server, update, set_enabled, and delete. Immediately call list or status, then copy that Server's current configRevision here. Do not guess or reuse a stale revision.",
    ),
  confirmAuthenticationReplacement: z
    .boolean()
    .optional()
    .describe("Set true only after the user confirms a material authentication replacement for an existing server."),
  name: optionalText.describe(
    "Server name for create or an existing-server configure/update; required when creating a stdio server.",
  ),
  transport: McpSetupTransport.optional().describe(
    "Server transport configuration for create or configure/update; auto is allowed only on create. Use the documented endpoint or command.",
  ),
  authentication: McpAuthentication.optional().describe(
    "Authentication configuration for create or configure/update. Specify kind none or oauth, with static bindings if needed.",
  ),
  enabled: z
    .boolean()
    .optional()
    .describe(
      "Server enabled state for configure, update, or set_enabled. For set_enabled, supply it explicitly: omission is treated as false. Create ignores this field and creates an enabled server.",
    ),
  oauth: strictRecord({
    attemptId: optionalText.describe("Identifier of a legacy OAuth attempt summary."),
    status: McpOAuthAttemptStatus.describe("Status in a legacy OAuth attempt summary."),
  })
    .optional()
    .describe(
      "OAuth attempt summary accepted by the schema but not used by setup actions. Omit it and use oauthAttemptId for complete_oauth.",
    ),
  oauthAttemptId: optionalText.describe(
    "Attempt ID returned by begin_oauth; required with serverId for complete_oauth after the user confirms authorization.",
  ),
  query: optionalText.describe("Field accepted by the schema but not used by current setup actions; omit it."),
  format: McpImportFormat.optional().describe(
    "Configuration format for import: mcpServers, claude-desktop, cursor, or vscode; required with config for import.",
  ),
  config: anyFields
    .optional()
    .describe("Configuration object to import in the selected format; required with format for import."),
  page: positiveInteger.optional().describe("One-based page number for list; defaults to 1."),
  pageSize: positiveInteger
    .max(100)
    .optional()
    .describe("Maximum servers per list page, from 1 to 100; defaults to 20."),
});

/**
 * The common base of the request, the draft and the tool's input. `url` is not among its fields;
 * only the tool's input adds it, for preflight.
 */
const setupRequest = strictRecord({
  action: McpSetupAction.describe(
    "MCP setup operation: list, status, create, configure, preflight, import, update, set_enabled, refresh, delete, begin_oauth, or complete_oauth.",
  ),
  idempotencyKey: nonBlankText.describe(
    "Required nonempty request key. Reuse it only when retrying the same operation with the same input; use a new key for a different operation.",
  ),
  ...setupDetails.shape,
});
/**
 * What the rules below receive: the types rule out malformed fields, but nearly all of them may be
 * undefined.
 */
type SetupRequest = z.infer<typeof setupRequest>;

/** A request that holds everything its action needs. */
export const McpServerSetupRequest = withRules(setupRequest, actionHasItsInput, oauthOwnsAuthorizationHeader);
export type McpServerSetupRequest = z.infer<typeof McpServerSetupRequest>;

/** A request that is stored until the missing input comes. */
export const McpServerSetupDraft = withRules(
  setupRequest,
  autoIsOnlyForCreate,
  oauthOwnsAuthorizationHeader,
  holdsNoClientSecret,
);
export type McpServerSetupDraft = z.infer<typeof McpServerSetupDraft>;

/** What the model gives the setup tool. It may be incomplete, and then becomes a draft. */
export const McpServerSetupToolInput = z.preprocess(
  readQuotedValues,
  withRules(
    setupRequest.extend({
      url: McpUrl.optional().describe(
        "HTTP(S) endpoint to inspect for preflight; required only for preflight. For create, put the endpoint in transport.url instead.",
      ),
    }),
    changeNamesItsTarget,
    preflightCarriesOnlyUrl,
    autoIsOnlyForCreate,
    oauthOwnsAuthorizationHeader,
  ),
);
/**
 * The type after the check. Flags and numbers are real booleans and numbers here, even where the
 * model sent them as text.
 */
export type McpServerSetupToolInput = z.infer<typeof McpServerSetupToolInput>;

/**
 * The rules read these sets only when a check runs, after the module has loaded. The schemas above
 * can name the rules before their definition because function declarations are hoisted; as `const`
 * arrow functions they would fail while the module loads.
 */
const CONFIGURATION_CHANGES = new Set<McpSetupAction>(["configure", "update", "set_enabled", "delete"]);
/**
 * Actions on a server that already exists. `status` is not among them, so it passes without a
 * `serverId`; the last three need the ID but no revision.
 */
const SERVER_ACTIONS = new Set<McpSetupAction>([...CONFIGURATION_CHANGES, "refresh", "begin_oauth", "complete_oauth"]);

/**
 * Reports each missing input and does not stop at the first. A configure with only `setupId` gets
 * two issues, for `serverId` and `expectedConfigRevision`, because `setupId` does not count as a
 * target here.
 */
function actionHasItsInput(request: SetupRequest, report: ReportIssue): void {
  const { action } = request;
  // Compares with undefined, so a value such as false would count as given.
  const need = (field: keyof SetupRequest) => {
    if (request[field] === undefined) report([field], `${field} is required`);
  };
  // Reported on the whole record, with an empty path, because one message covers both fields
  // whichever of them is missing.
  if (action === "create" && !(request.transport && request.authentication))
    report([], "mcp setup create requires transport and authentication");
  if (action === "import" && !(request.format && request.config))
    report([], "mcp setup import requires format and config");
  if (SERVER_ACTIONS.has(action)) need("serverId");
  if (action === "complete_oauth") need("oauthAttemptId");
  if (CONFIGURATION_CHANGES.has(action)) need("expectedConfigRevision");
}

/**
 * The milder counterpart of actionHasItsInput for the tool's input: it asks for a target and a
 * revision only, and leaves a create without a transport alone so that it can become a draft.
 */
function changeNamesItsTarget(
  { action, serverId, setupId, expectedConfigRevision }: SetupRequest,
  report: ReportIssue,
): void {
  if (!CONFIGURATION_CHANGES.has(action)) return;
  // A configure without `serverId` continues a draft. If both IDs are given, `serverId` wins and
  // the demands on existing servers below apply.
  if (action === "configure" && !serverId) {
    // A draft has no server revision to compare with, so `setupId: "d"` with revision 3 is
    // refused, while `setupId: "d"` alone passes.
    if (!setupId) report(["serverId"], "configure requires serverId or setupId");
    else if (expectedConfigRevision)
      report(["expectedConfigRevision"], "expectedConfigRevision is not valid when configuring a setup");
    // Without this return, a configure of a draft would also be asked for the `serverId` and
    // revision that it cannot have.
    return;
  }
  if (!serverId) report(["serverId"], "serverId is required for existing Server changes");
  if (!expectedConfigRevision)
    report(["expectedConfigRevision"], "expectedConfigRevision is required for existing Server changes");
}

/**
 * Keeps `url` and the setup details apart: preflight takes `url` and none of the details, the
 * other actions take no top-level `url`.
 */
function preflightCarriesOnlyUrl(input: SetupRequest & { url?: string }, report: ReportIssue): void {
  if (input.action !== "preflight") {
    if (input.url) report(["url"], "url is valid only for mcp setup preflight");
    return;
  }
  if (!input.url) report(["url"], "url is required for mcp setup preflight");
  // The test against undefined also catches `enabled: false`, which a test for truth would let
  // through. `action` and `idempotencyKey` are not in setupDetails and so remain allowed.
  for (const field of setupDetails.keyof().options) {
    if (input[field] !== undefined) report([field], `${field} is not valid for mcp setup preflight`);
  }
}

/**
 * A request without a transport passes. It applies to drafts as well, so a stored configure cannot
 * hold `auto` either.
 */
function autoIsOnlyForCreate({ action, transport }: SetupRequest, report: ReportIssue): void {
  if (transport?.kind === "auto" && action !== "create")
    report(["transport"], "auto transport is valid only for mcp setup create");
}

/**
 * Looks for the key itself, whatever its value, and so also narrows the union to the form that has
 * one. A secret has to be taken out before a request can pass as a draft.
 */
function holdsNoClientSecret({ authentication }: SetupRequest, report: ReportIssue): void {
  if (authentication && "clientSecret" in authentication) {
    report(["authentication", "clientSecret"], "clientSecret is input-only and cannot be stored in a setup draft");
  }
}

/** Models tend to put flags, numbers and whole records in quotes. */
function readQuotedValues(given: unknown): unknown {
  // Anything but a plain object goes on unchanged, so that the schema reports it. Otherwise a new
  // object is built and the caller's stays as it was; only top-level fields are unquoted, not
  // those within a nested record.
  if (!isPlainObject(given)) return given;
  return Object.fromEntries(
    Object.entries(given).map(([field, value]) => [field, typeof value === "string" ? unquote(field, value) : value]),
  );
}

/**
 * Goes by the field and not by the look of the text, so a `serverId` of "7" stays text. Text that
 * does not fit is returned as it came, and the schema then reports it at that field.
 */
function unquote(field: string, text: string): unknown {
  switch (field) {
    case "enabled":
    case "confirmAuthenticationReplacement":
      // Only the two exact words are converted. A general conversion to boolean would turn the
      // text "false" into true.
      return text === "true" || text === "false" ? text === "true" : text;
    case "expectedConfigRevision":
    case "page":
    case "pageSize":
      // "3" becomes 3, while "1a", "-1" and "1.5" stay text and fail the number check.
      return /^\d+$/.test(text) ? Number(text) : text;
    case "transport":
    case "authentication":
    case "config":
    case "oauth":
      try {
        // Any JSON value may come out, even a number or null; whether it is a fitting record is
        // left to the schema.
        return JSON.parse(text);
      } catch {
        return text; // The field's own check then says what was expected.
      }
    default:
      return text;
  }
}
