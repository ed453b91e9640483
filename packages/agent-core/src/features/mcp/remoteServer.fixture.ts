import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from "@modelcontextprotocol/sdk/types.js";
import { onTestFinished } from "vitest";

export const toolNamed = (name: string, title?: string): Tool => ({ name, title, inputSchema: { type: "object" } });

/** The library's own server on both HTTP transports, with an authorization server beside it. */
export async function remoteServer({ isProtected = false } = {}) {
  const http = createServer((request, response) => void answer(request, response));
  await once(http.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void http.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  const remote = {
    origin,
    url: `${origin}/mcp`,
    tools: [toolNamed("echo", "Say it back")],
    result: { content: [] } as CallToolResult,
    sessions: new Map<string, StreamableHTTPServerTransport | SSEServerTransport>(),
    servers: [] as Server[],
    requests: [] as IncomingMessage[],
    tokenRequests: [] as Record<string, string | undefined>[],
    accessTokens: new Set<string>(),
    /** By code, with its PKCE challenge; by device code or refresh token, with "". */
    grants: new Map<string, string>(),
    /** While set, every request with a good token is refused for the lack of it. */
    missingScope: undefined as string | undefined,
    resource: `${origin}/mcp`,
    metadata: {} as Record<string, unknown>,
    calls: 0,
    /** What a call gets once it has been carried out: an error's status, or a connection that ends. */
    afterCall: undefined as number | "cut" | undefined,
    /** What a call that is carried out waits for. */
    untilDone: undefined as Promise<void> | undefined,
    /** Some servers refuse a ping. */
    pingStatus: undefined as number | undefined,
    /** What a request of a session that it doesn't know gets: some servers say 400. */
    unknownSessionStatus: 404,
    /** It forgets its sessions and drops every connection. */
    async restart() {
      const { port } = http.address() as AddressInfo;
      const closed = once(http, "close");
      http.close().closeAllConnections();
      await closed;
      remote.sessions.clear();
      await once(http.listen(port, "127.0.0.1"), "listening");
    },
    /** What the authorization page does for a user who allows. */
    allow(page: string): string {
      const { redirect_uri, state, code_challenge = "" } = Object.fromEntries(new URL(page).searchParams);
      const code = randomUUID();
      remote.grants.set(code, code_challenge);
      return `${redirect_uri}?code=${code}&state=${state}`;
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? "", origin);
    const json = (body: object, status = 200) => response.writeHead(status).end(JSON.stringify(body));
    const document = isProtected && documents()[pathname];
    if (document) return json(document);
    if (pathname === "/token") return json(...tokensFor(await text(request), request.headers.authorization));
    if (!["/mcp", "/events", "/messages"].includes(pathname)) return json({}, 404);
    remote.requests.push(request);
    if (isProtected && !remote.accessTokens.has(request.headers.authorization?.slice(7) ?? "")) return json({}, 401);
    if (remote.missingScope) {
      response.setHeader("www-authenticate", `Bearer error="insufficient_scope", scope="${remote.missingScope}"`);
      return json({}, 403);
    }

    const sessionId = String(request.headers["mcp-session-id"] ?? searchParams.get("sessionId") ?? "");
    const session = remote.sessions.get(sessionId);
    const { afterCall, pingStatus } = remote;
    if (session && (afterCall || pingStatus) && request.method === "POST") {
      const message = JSON.parse(await text(request));
      if (pingStatus && message.method === "ping") return json({}, pingStatus);
      if (afterCall && message.method === "tools/call") {
        remote.calls++;
        return afterCall === "cut" ? request.socket.destroy() : json({}, afterCall);
      }
      if (session instanceof StreamableHTTPServerTransport) return session.handleRequest(request, response, message);
    }
    if (session instanceof SSEServerTransport) return session.handlePostMessage(request, response);
    if (session) return session.handleRequest(request, response);
    if (sessionId) return json({}, remote.unknownSessionStatus);
    if (pathname === "/events" && request.method === "POST") return json({}, 404);
    const id = randomUUID();
    const begun =
      pathname === "/events"
        ? new SSEServerTransport("/messages", response)
        : new StreamableHTTPServerTransport({ sessionIdGenerator: () => id });
    remote.sessions.set(begun.sessionId ?? id, begun);
    await mcpServer().connect(begun);
    if (begun instanceof StreamableHTTPServerTransport) await begun.handleRequest(request, response);
  }

  const documents = (): Record<string, object> => ({
    "/.well-known/oauth-protected-resource/mcp": { resource: remote.resource, authorization_servers: [origin] },
    "/.well-known/oauth-authorization-server": {
      issuer: origin,
      authorization_endpoint: "https://login.example/authorize",
      token_endpoint: `${origin}/token`,
      registration_endpoint: `${origin}/register`,
      device_authorization_endpoint: `${origin}/device`,
      response_types_supported: ["code"],
      code_challenge_methods_supported: ["S256"],
      ...remote.metadata,
    },
    "/register": { client_id: "registered" },
    "/device": { device_code: "device-1", user_code: "AB-12", verification_uri: "https://login.example", interval: 1 },
  });

  function tokensFor(form: string, login: string | undefined): [object, number] {
    const given = Object.fromEntries(new URLSearchParams(form));
    remote.tokenRequests.push({ ...given, login });
    const key = given.code ?? given.refresh_token ?? given.device_code ?? "";
    const proof = given.code_verifier ? createHash("sha256").update(given.code_verifier).digest("base64url") : "";
    const isRight = remote.grants.get(key) === proof;
    remote.grants.delete(key);
    if (!isRight) return [{ error: given.device_code ? "authorization_pending" : "invalid_grant" }, 400];
    const [access_token, refresh_token] = [`access-token-${randomUUID()}`, `refresh-token-${randomUUID()}`];
    remote.accessTokens.add(access_token);
    remote.grants.set(refresh_token, "");
    return [{ access_token, refresh_token, token_type: "Bearer", expires_in: 3600 }, 200];
  }

  function mcpServer(): Server {
    const server = new Server({ name: "remote", version: "1" }, { capabilities: { tools: { listChanged: true } } });
    // One tool a page.
    server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
      const next = Number(params?.cursor ?? 0) + 1;
      return {
        tools: remote.tools.slice(next - 1, next),
        ...(next < remote.tools.length && { nextCursor: `${next}` }),
      };
    });
    // The arguments go into the result.
    server.setRequestHandler(CallToolRequestSchema, async ({ params }): Promise<CallToolResult> => {
      remote.calls++;
      await remote.untilDone;
      return { ...remote.result, ...params.arguments };
    });
    remote.servers.push(server);
    return server;
  }

  return remote;
}
