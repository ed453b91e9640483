/*
 * Defines how an MCP server is reached and how a client proves itself to it. A transport says
 * where the server is, static bindings add fixed headers, query parameters or environment
 * variables, and an authentication combines such bindings with an optional OAuth setup. One rule
 * spans several fields and is exported as a function, so that records holding an authentication
 * can apply it after they have been put together.
 */
import { nonBlankText, nonEmptyText, oneOf, type ReportIssue, strictRecord, taggedBy, withRules } from "../checkKit.ts";
import * as z from "../z.ts";

// The descriptions in this folder are read by the model, which fills these records through the setup tool.

export const McpUrl = withRules(z.url(), (url, report) => {
  if (!/^https?:$/.test(new URL(url).protocol)) report([], "MCP url must use http or https protocol");
});
export type McpUrl = z.infer<typeof McpUrl>;

/**
 * `kind` selects the shape. The two HTTP kinds have the same fields and differ only in how the
 * client talks to the server.
 */
export const McpTransport = taggedBy("kind", [
  strictRecord({
    kind: z.literal("stdio").describe("Run the MCP server as a local stdio process."),
    command: nonBlankText.describe("Executable or command used to start the MCP server."),
    args: z
      .array(z.string())
      .default([])
      .describe("Command-line arguments passed to the server process; defaults to an empty array."),
    cwd: nonBlankText.optional().describe("Working directory for the server process, if required."),
  }),
  strictRecord({
    kind: z.literal("streamable-http").describe("Connect using streamable HTTP."),
    url: McpUrl.describe("HTTP(S) MCP server endpoint for streamable HTTP."),
  }),
  strictRecord({
    kind: z.literal("sse").describe("Connect using server-sent events (SSE)."),
    url: McpUrl.describe("HTTP(S) MCP server endpoint for SSE."),
  }),
]);
export type McpTransport = z.infer<typeof McpTransport>;

export const McpBindingTarget = z.enum(["http-header", "http-query", "stdio-env"]);
export type McpBindingTarget = z.infer<typeof McpBindingTarget>;

/**
 * The type parameter keeps each target as its own literal type, which lets `target` narrow the
 * union below. A value may be empty, but a name can't be blank.
 */
const binding = <Target extends McpBindingTarget>(target: Target, purpose: string, subject: string) =>
  strictRecord({
    target: z.literal(target).describe(purpose),
    name: nonBlankText.describe(`${subject} name.`),
    value: z.string().describe(`${subject} value; treat credentials as secrets.`),
  });

export const McpStaticBinding = taggedBy("target", [
  binding("http-header", "Add this static value as an HTTP request header.", "HTTP header"),
  binding("http-query", "Add this static value as an HTTP query parameter.", "HTTP query parameter"),
  binding("stdio-env", "Set this static value as an environment variable for a stdio server.", "Environment variable"),
]);
export type McpStaticBinding = z.infer<typeof McpStaticBinding>;

export const McpOAuthMode = z
  .enum(["authorization_code_pkce", "device_code"])
  .describe("OAuth authorization flow supported by the server: authorization code with PKCE or device code.");
export type McpOAuthMode = z.infer<typeof McpOAuthMode>;
/**
 * "none" is allowed with dynamic registration, but a preconfigured client refuses it because that
 * shape requires a secret.
 */
export const McpClientAuthMethod = z.enum(["none", "client_secret_basic", "client_secret_post"]);
export type McpClientAuthMethod = z.infer<typeof McpClientAuthMethod>;

/**
 * Shared by every way of authenticating, including "none", so a fixed API key header needs no
 * OAuth.
 */
const staticBindings = z
  .array(McpStaticBinding)
  .optional()
  .describe(
    "Optional static headers, query parameters, or stdio environment variables. OAuth cannot be combined with an Authorization header binding.",
  );

/**
 * A plain object and not a record, so that both OAuth shapes below can spread it. As both have the
 * kind "oauth", `kind` alone can't tell them apart; `clientProvisioning` does, and "preconfigured"
 * then also requires the client's id and secret.
 */
const oauth = {
  kind: z.literal("oauth").describe("Use OAuth authentication."),
  mode: McpOAuthMode,
  staticBindings,
  scopes: z
    .array(nonBlankText)
    .optional()
    .describe("OAuth scopes advertised or required by the server; do not guess them."),
};

/** Input only: it holds secrets. A stored server reports `McpAuthenticationSummary`. */
export const McpAuthentication = oneOf([
  strictRecord({
    kind: z.literal("none").describe("Do not use OAuth; optional static bindings may still be supplied."),
    staticBindings,
  }),
  strictRecord({
    ...oauth,
    clientProvisioning: z.literal("dcr").describe("Use dynamic client registration during OAuth authorization."),
    clientAuthMethod: McpClientAuthMethod.optional().describe(
      "Token endpoint client authentication method, when explicitly supported by the server.",
    ),
  }),
  strictRecord({
    ...oauth,
    clientProvisioning: z
      .literal("preconfigured")
      .describe("Use an existing OAuth client supplied by the user or provider."),
    clientId: nonBlankText.describe("Client ID of the preconfigured OAuth application."),
    clientSecret: nonEmptyText.describe(
      "Client secret of the preconfigured OAuth application. Supply only with complete configuration and never expose it in responses.",
    ),
    clientAuthMethod: McpClientAuthMethod.refine(
      (method) => method !== "none",
      "preconfigured OAuth clients with a secret cannot use token endpoint auth method none",
    )
      .optional()
      .describe(
        "Token endpoint client authentication method for the preconfigured client; none is invalid when a client secret is present.",
      ),
  }),
]);
export type McpAuthentication = z.infer<typeof McpAuthentication>;

/** The rule of every record that holds an `authentication`: the OAuth token needs that header for itself. */
export function oauthOwnsAuthorizationHeader(
  { authentication }: { authentication?: McpAuthentication },
  report: ReportIssue,
): void {
  // Covers an absent `authentication` too, which happens in an update that leaves it alone. With
  // the kind "none", an Authorization header is allowed.
  if (authentication?.kind !== "oauth") return;
  // Header names don't depend on case, so "AUTHORIZATION" is caught as well. A query parameter or
  // environment variable of that name doesn't collide and passes.
  if (
    authentication.staticBindings?.some(
      ({ target, name }) => target === "http-header" && name.toLowerCase() === "authorization",
    )
  ) {
    // The path points at the list, not at one binding, and there is a single report even when
    // several bindings match.
    report(["authentication", "staticBindings"], "OAuth cannot be combined with an Authorization header");
  }
}
