import { createHash, randomBytes } from "node:crypto";
import {
  MCP_OAUTH_LOOPBACK_REDIRECT_URL,
  type McpAuthentication,
  McpClientAuthMethod,
  McpUrl,
  nonBlankText,
  nonEmptyText,
  openRecord,
  z,
} from "@korvane/protocol";
import { union } from "es-toolkit";
import { type AuthorizationServer, inspectEndpoint } from "../connection/inspectEndpoint.ts";
import { McpFailure } from "../McpFailure.ts";
import type { Attempt, BrowserFlow, DeviceFlow } from "./Grants.ts";
import { DEVICE_GRANT, type OAuthClient, postAsClient, postToAuthorizationServer } from "./oauthRequests.ts";

type OAuth = Extract<McpAuthentication, { kind: "oauth" }>;

const Registration = openRecord({
  client_id: nonEmptyText,
  client_secret: z.string().nullish(),
  token_endpoint_auth_method: McpClientAuthMethod.nullish(),
});

const DeviceAnswer = openRecord({
  device_code: nonEmptyText,
  user_code: nonBlankText,
  verification_uri: McpUrl,
  verification_uri_complete: McpUrl.optional(),
  interval: z.number().min(0).default(5),
});

/** Finds the server's authorization server, becomes its client and makes what the user is to be shown. */
export async function prepareAttempt(
  url: string,
  oauth: OAuth,
  demandedScopes: string[],
  signal: AbortSignal,
): Promise<Pick<Attempt, "client" | "flow">> {
  const { authorizationServer: server, diagnostics } = await inspectEndpoint(url, signal);
  if (!server) {
    const isOut = diagnostics.some(({ code }) => code === "network_error" || code === "server_error");
    throw isOut
      ? new McpFailure("MCP_CONNECTION_UNAVAILABLE")
      : unsupported("it names no authorization server of its own");
  }
  const endpoint = endpointFor(oauth, server);
  const client = await clientFor(oauth, server, signal);
  const scope = union(oauth.scopes ?? server.scopes ?? [], demandedScopes).join(" ");
  const scoped: Record<string, string> = scope ? { scope } : {};
  if (oauth.mode === "device_code") return { client, flow: await deviceFlow(client, endpoint, scoped, signal) };
  return { client, flow: browserFlow(client, endpoint, scoped) };
}

function endpointFor({ mode }: OAuth, { metadata }: AuthorizationServer): string {
  if (mode === "device_code") {
    if (typeof metadata.device_authorization_endpoint === "string") return metadata.device_authorization_endpoint;
    throw unsupported("it hands out no device codes");
  }
  const { authorization_endpoint: page, code_challenge_methods_supported: methods = ["S256"] } = metadata;
  if (!methods.includes("S256")) throw unsupported("it has no PKCE with S256");
  // The main process would drop any other address without a word.
  if (new URL(page).protocol !== "https:") throw unsupported("its authorization page doesn't use https");
  return page;
}

async function clientFor(oauth: OAuth, server: AuthorizationServer, signal: AbortSignal): Promise<OAuthClient> {
  const { metadata, resource } = server;
  const place = { tokenEndpoint: metadata.token_endpoint, resource };
  const authMethod = authMethodFor(oauth, metadata.token_endpoint_auth_methods_supported);
  if ("clientId" in oauth) return { ...place, authMethod, id: oauth.clientId, secret: oauth.clientSecret };

  if (!metadata.registration_endpoint) throw new McpFailure("MCP_OAUTH_CLIENT_PROVISIONING_REQUIRED");
  const body = JSON.stringify({
    client_name: "Korvane",
    redirect_uris: [MCP_OAUTH_LOOPBACK_REDIRECT_URL],
    grant_types: [oauth.mode === "device_code" ? DEVICE_GRANT : "authorization_code", "refresh_token"],
    response_types: oauth.mode === "device_code" ? [] : ["code"],
    token_endpoint_auth_method: authMethod,
  });
  const request = { headers: { "content-type": "application/json" }, body };
  const answer = await postToAuthorizationServer(metadata.registration_endpoint, request, Registration, signal);
  if (!answer.ok) throw new McpFailure("MCP_OAUTH_CLIENT_PROVISIONING_REQUIRED", answer.error);
  const { client_id: id, client_secret: secret, token_endpoint_auth_method: granted } = answer.value;
  return { ...place, id, secret: secret ?? undefined, authMethod: granted ?? authMethod };
}

function authMethodFor(oauth: OAuth, offered: string[] | undefined): McpClientAuthMethod {
  const usable = McpClientAuthMethod.options.filter((method) => method !== "none" || !("clientSecret" in oauth));
  const method = (oauth.clientAuthMethod ? [oauth.clientAuthMethod] : usable).find(
    (it) => offered?.includes(it) ?? true,
  );
  if (!method) throw new McpFailure("MCP_OAUTH_TOKEN_ENDPOINT_AUTH_METHOD_UNSUPPORTED");
  return method;
}

function browserFlow({ id, resource }: OAuthClient, page: string, scoped: Record<string, string>): BrowserFlow {
  const state = randomBytes(32).toString("base64url");
  const verifier = randomBytes(32).toString("base64url");
  const url = new URL(page);
  const query = {
    response_type: "code",
    client_id: id,
    redirect_uri: MCP_OAUTH_LOOPBACK_REDIRECT_URL,
    state,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    ...scoped,
    ...(resource && { resource }),
  };
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  return { mode: "authorization_code_pkce", url: url.href, state, verifier };
}

async function deviceFlow(
  client: OAuthClient,
  endpoint: string,
  scoped: Record<string, string>,
  signal: AbortSignal,
): Promise<DeviceFlow> {
  const answer = await postAsClient(client, endpoint, scoped, DeviceAnswer, signal);
  if (!answer.ok) throw unsupported(answer.error);
  const { device_code, interval, user_code, verification_uri, verification_uri_complete } = answer.value;
  const forUser = {
    userCode: user_code,
    verificationUri: verification_uri,
    verificationUriComplete: verification_uri_complete,
  };
  return { mode: "device_code", deviceCode: device_code, intervalMs: Math.max(interval, 1) * 1000, forUser };
}

const unsupported = (detail: string) => new McpFailure("MCP_OAUTH_MODE_NOT_SUPPORTED", detail);
