import type { McpStaticBinding } from "@korvane/protocol";
import { extractWWWAuthenticateParams } from "@modelcontextprotocol/sdk/client/auth.js";
import { McpFailure } from "../McpFailure.ts";

export interface Credentials {
  bindings: McpStaticBinding[];
  /** For a server with OAuth. Given a token that the server has refused, it gets another. */
  accessToken?: (refused?: string) => Promise<string>;
  /** The server has refused a token that lacks these. */
  onScopesMissing(scopes: string[]): void;
}

/** The HTTP requests to one server, with its credentials. They go to its origin and nowhere else. */
export class ServerRequests {
  lastToken: string | undefined;
  lastFailure: unknown;

  constructor(
    private readonly endpoint: URL,
    private readonly credentials: Credentials,
  ) {}

  async send(target: string | URL, init: RequestInit = {}): Promise<Response> {
    const { accessToken, bindings } = this.credentials;
    try {
      const token = await accessToken?.();
      let response = await this.#sendWith(token, target, init);
      if (response.status === 401 && accessToken) {
        await response.body?.cancel();
        response = await this.#sendWith(await accessToken(token), target, init);
      }
      if (response.status !== 401 && response.status !== 403) return response;
      await response.body?.cancel();
      const { scope } = extractWWWAuthenticateParams(response);
      if (response.status === 403 && scope && accessToken) this.credentials.onScopesMissing(scope.split(" "));
      const wantsLogin = response.status === 401 && !accessToken && bindings.length === 0;
      throw new McpFailure(wantsLogin ? "MCP_OAUTH_REQUIRED" : "MCP_SERVER_AUTH_FAILED", `status ${response.status}`);
    } catch (error) {
      this.lastFailure = error;
      throw error;
    }
  }

  #sendWith(token: string | undefined, target: string | URL, init: RequestInit): Promise<Response> {
    const url = new URL(target);
    if (url.origin !== this.endpoint.origin) {
      throw new McpFailure("MCP_CONFIGURATION_INVALID", `the server sends us on to ${url.origin}`);
    }
    const headers = new Headers(init.headers);
    for (const { target, name, value } of this.credentials.bindings) {
      (target === "http-query" ? url.searchParams : headers).set(name, value);
    }
    if (token) headers.set("authorization", `Bearer ${token}`);
    this.lastToken = token;
    return fetch(url, { ...init, headers, redirect: "manual" });
  }
}
