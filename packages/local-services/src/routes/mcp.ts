/*
 * Plays a small MCP server with one tool, together with the endpoints a client needs to be
 * authorized for it. A client without a valid token gets a 401 that points to the metadata, which
 * leads to the authorization server, registration, the page and finally exchangeCode. That last
 * step turns a code into a token in the state, and answerMessage looks the token up on each
 * message. Tokens and codes live by the world's clock.
 */
import { createHash } from "node:crypto";
import { anyFields, nonEmptyText, oneOf, openRecord, z } from "@korvane/protocol";
import { type Answer, json, Refusal } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import { AUTHORIZATION_PATH } from "../pages/authorizationPage.ts";
import type { Identity } from "../state.ts";
import { lookUp, useUp, type World } from "../World.ts";

const TOKEN_SECONDS = 3600;
const RESOURCE_METADATA_PATH = "/.well-known/oauth-protected-resource/mcp";

const Registration = openRecord({ redirect_uris: z.array(z.url()).min(1) });
const Exchange = openRecord({
  grant_type: z.literal("authorization_code"),
  code: nonEmptyText,
  code_verifier: nonEmptyText,
  client_id: nonEmptyText,
  redirect_uri: nonEmptyText,
});
/**
 * A message without an id is a notification, which gets no result.
 */
const Message = openRecord({
  id: oneOf([z.string(), z.number()]).optional(),
  method: nonEmptyText,
  params: anyFields.default({}),
});

const COUNT_OPEN_ORDERS = {
  name: "count_open_orders",
  title: "Count open orders",
  description: "Tells how many orders of the authorizing company wait to be shipped.",
  inputSchema: { type: "object", properties: {} },
};

/** An MCP server that wants an authorization, and its authorization server but for the page. */
export const mcpService: Service = {
  name: "mcp",
  host: "api",
  routes: {
    "POST /mcp": answerMessage,
    // It never speaks first, so it has no event stream.
    "GET /mcp": () => ({ status: 405, headers: { allow: "POST" } }),
    [`GET ${RESOURCE_METADATA_PATH}`]: ({ world }) =>
      json({ resource: `${world.origin("api")}/mcp`, authorization_servers: [world.origin("api")] }),
    "GET /.well-known/oauth-authorization-server": describeAuthorizationServer,
    "POST /oauth/register": ({ world, request }) =>
      json({ ...request.requireBody(Registration), client_id: world.nextId("client-") }, 201),
    "POST /oauth/token": exchangeCode,
  },
};

/**
 * Only the page is on the secure origin; the token and registration endpoints are on the API's.
 * Clients have no secret, hence "none", and prove themselves by the code verifier.
 */
function describeAuthorizationServer({ world }: Call): Answer {
  const issuer = world.origin("api");
  return json({
    issuer,
    authorization_endpoint: world.origin("secure") + AUTHORIZATION_PATH,
    token_endpoint: `${issuer}/oauth/token`,
    registration_endpoint: `${issuer}/oauth/register`,
    response_types_supported: ["code"],
    grant_types_supported: ["authorization_code"],
    code_challenge_methods_supported: ["S256"],
    token_endpoint_auth_methods_supported: ["none"],
  });
}

function exchangeCode({ world, request }: Call): Answer {
  const given = request.requireBody(Exchange);
  const code = useUp(world.state.mcpCodes, given.code, world.now());
  // The page was given only the hash of the verifier. Hashing the verifier the same way shows that
  // the code is redeemed by whoever asked for it.
  const challenge = createHash("sha256").update(given.code_verifier).digest("base64url");
  // For an unknown code the challenge is undefined and differs from any hash, so the test stops
  // there and the later fields are read only from a code that exists. Each failure gets the same
  // answer.
  if (code?.challenge !== challenge || code.clientId !== given.client_id || code.redirectUri !== given.redirect_uri) {
    throw new Refusal(400, "invalid_grant", "The code is unknown, used, expired or another client's.");
  }
  const token = world.nextSecret("mt");
  // The state counts in milliseconds, the answer in seconds: 3600 becomes 3,600,000 here.
  const expiresAt = world.now() + TOKEN_SECONDS * 1000;
  world.state.mcpTokens[token] = { account: code.account, company: code.company, expiresAt };
  return json({ access_token: token, token_type: "Bearer", expires_in: TOKEN_SECONDS });
}

function answerMessage({ world, request }: Call): Answer {
  const holder = lookUp(world.state.mcpTokens, request.header("authorization")?.replace(/^Bearer /, "") ?? "");
  // A token is already invalid at the very moment it expires.
  if (!holder || holder.expiresAt <= world.now()) {
    // Tells the client where to read which server can authorize it, so it needs to know only the
    // address of /mcp.
    const challenge = `Bearer resource_metadata="${world.origin("api")}${RESOURCE_METADATA_PATH}"`;
    return { status: 401, headers: { "www-authenticate": challenge } };
  }
  const { id, method, params } = request.requireBody(Message);
  if (id === undefined) return { status: 202 };
  const result = resultOf(world, holder, method, params);
  // No result means an unknown method or tool, reported with the JSON-RPC code for a method not
  // found. The empty object for a ping still counts as a result.
  return json({ jsonrpc: "2.0", id, ...(result ? { result } : { error: { code: -32601, message: "Not found" } }) });
}

function resultOf(world: World, holder: Identity, method: string, params: Record<string, unknown>) {
  if (method === "initialize") {
    const serverInfo = { name: "sample-orders", version: "1.0.0" };
    return { protocolVersion: "2025-06-18", capabilities: { tools: {} }, serverInfo };
  }
  if (method === "ping") return {};
  if (method === "tools/list") return { tools: [COUNT_OPEN_ORDERS] };
  // Whatever is left must be a call of the one tool there is.
  if (method !== "tools/call" || params.name !== COUNT_OPEN_ORDERS.name) return undefined;
  const structuredContent = { company: lookUp(world.state.companies, holder.company)?.name, openOrders: 17 };
  // The same data twice: as text for clients that read only content, and as an object for those
  // that take structured results.
  return { content: [{ type: "text", text: JSON.stringify(structuredContent) }], structuredContent };
}
