import type { McpPreflightReport } from "@korvane/protocol";
import {
  discoverAuthorizationServerMetadata,
  discoverOAuthProtectedResourceMetadata,
  extractWWWAuthenticateParams,
} from "@modelcontextprotocol/sdk/client/auth.js";
import type { OAuthMetadata } from "@modelcontextprotocol/sdk/shared/auth.js";
import { checkResourceAllowed } from "@modelcontextprotocol/sdk/shared/auth-utils.js";
import { fetchWithinOrigin } from "@modelcontextprotocol/sdk/shared/transport.js";
import { LATEST_PROTOCOL_VERSION } from "@modelcontextprotocol/sdk/types.js";
import { fetchBriefly } from "../fetchBriefly.ts";

type Diagnostic = McpPreflightReport["diagnostics"][number];

export interface EndpointFindings extends Pick<McpPreflightReport, "transport" | "access" | "diagnostics"> {
  authorizationServer?: AuthorizationServer;
}

export interface AuthorizationServer {
  url: string;
  metadata: OAuthMetadata;
  /** What a token is asked for, when the endpoint names it. */
  resource: string | undefined;
  scopes: string[] | undefined;
}

const INITIALIZE = JSON.stringify({
  jsonrpc: "2.0",
  id: 0,
  method: "initialize",
  params: { protocolVersion: LATEST_PROTOCOL_VERSION, capabilities: {}, clientInfo: { name: "Korvane", version: "0" } },
});

/** Looks, without any credentials, at how an address speaks and who authorizes it. Loads the MCP library. */
export async function inspectEndpoint(url: string, signal: AbortSignal): Promise<EndpointFindings> {
  const { response, ...found } = await probe(url, signal);
  signal.throwIfAborted();
  if (!response) return found;
  const discovered = await discover(url, response, signal);
  signal.throwIfAborted();
  return { ...found, ...discovered, diagnostics: [...found.diagnostics, ...discovered.diagnostics] };
}

async function probe(url: string, signal: AbortSignal): Promise<EndpointFindings & { response?: Response }> {
  const send = fetchWithinOrigin((target, init) => fetchBriefly(target, init, signal));
  const failed = (code: Diagnostic["code"], access: EndpointFindings["access"], isOut = false): EndpointFindings => ({
    transport: { status: isOut ? "unavailable" : "indeterminate" },
    access,
    diagnostics: [{ stage: "transport", code }],
  });
  const tries = [
    ["streamable-http", { method: "POST", body: INITIALIZE }, /"jsonrpc"/],
    ["sse", { method: "GET" }, /^event: ?endpoint/m],
  ] as const;
  for (const [kind, init, sign] of tries) {
    const headers = { accept: "application/json, text/event-stream", "content-type": "application/json" };
    const response = await send(url, { ...init, headers }).catch(() => undefined);
    if (!response) return failed("network_error", "indeterminate", true);
    if ((await beginsWith(response, sign)) && response.ok) {
      return { transport: { status: "confirmed", kind }, access: "anonymous", diagnostics: [], response };
    }
    if (response.status === 401) return { ...failed("authentication_required", "authentication_required"), response };
    if (response.status === 403) return { ...failed("access_denied", "access_denied"), response };
    if (response.status >= 500) return failed("server_error", "indeterminate", true);
  }
  return failed("protocol_not_supported", "indeterminate", true);
}

/** Reads no further than needed: an event stream never ends. */
async function beginsWith({ body }: Response, sign: RegExp): Promise<boolean> {
  let text = "";
  try {
    for await (const bytes of body ?? []) {
      text += Buffer.from(bytes).toString();
      if (sign.test(text) || text.length > 65_536) break;
    }
  } catch {
    // It broke off or stayed silent; what has come decides.
  }
  return sign.test(text);
}

async function discover(url: string, challenge: Response, signal: AbortSignal) {
  let lastStatus: number | undefined;
  const fetchFn = async (target: string | URL, init?: RequestInit) => {
    lastStatus = undefined;
    const response = await fetchBriefly(target, init, signal);
    lastStatus = response.status;
    return response;
  };
  const diagnostics: Diagnostic[] = [];
  const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(challenge);
  const described = await discoverOAuthProtectedResourceMetadata(url, { resourceMetadataUrl }, fetchFn).catch(() => {
    diagnostics.push({ stage: "protected_resource", code: diagnosisOf(lastStatus) });
  });
  // An endpoint that claims to be another could collect tokens that are meant for that one.
  if (described && !checkResourceAllowed({ requestedResource: url, configuredResource: described.resource })) {
    return { diagnostics: [{ stage: "protected_resource", code: "invalid_metadata" } as const] };
  }
  const issuer = described?.authorization_servers?.[0] ?? new URL("/", url).href;
  const metadata = await discoverAuthorizationServerMetadata(issuer, { fetchFn }).catch(() => undefined);
  if (!metadata) {
    return { diagnostics: [...diagnostics, { stage: "authorization_server", code: diagnosisOf(lastStatus) } as const] };
  }
  const scopes = scope?.split(" ") ?? described?.scopes_supported;
  return { diagnostics, authorizationServer: { url: issuer, metadata, resource: described?.resource, scopes } };
}

function diagnosisOf(status: number | undefined): Diagnostic["code"] {
  if (status === undefined) return "network_error";
  if (status >= 500) return "server_error";
  return status < 300 ? "invalid_metadata" : "not_advertised";
}
