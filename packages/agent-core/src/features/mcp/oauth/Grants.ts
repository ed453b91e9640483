import type { McpOAuthAttemptStatus, McpServerStatus } from "@korvane/protocol";
import { union } from "es-toolkit";
import type { ContextServices } from "../../../ground/context/ContextServices.ts";
import { McpFailure, type McpProblem } from "../McpFailure.ts";
import type { McpServerTable } from "../McpServerTable.ts";
import { type OAuthClient, requestTokens, type TokenAnswer } from "./oauthRequests.ts";

/** A token this close to its end is renewed before it is sent. */
const RENEWAL_MARGIN_MS = 30_000;

export interface Grant {
  tokens?: Tokens | "expired";
  /** The latest. It is stored, since the user may take longer than the agent runs. */
  attempt?: Attempt;
  /** Those for whose lack the server has refused a request. Every later attempt asks for them too. */
  demandedScopes?: string[];
}

export interface Tokens {
  client: OAuthClient;
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
}

export interface Attempt {
  id: string;
  status: McpOAuthAttemptStatus;
  problem?: McpProblem;
  expiresAt: number;
  client: OAuthClient;
  flow: BrowserFlow | DeviceFlow;
}

export interface BrowserFlow {
  mode: "authorization_code_pkce";
  url: string;
  state: string;
  verifier: string;
}

export interface DeviceFlow {
  mode: "device_code";
  deviceCode: string;
  intervalMs: number;
  forUser: { userCode: string; verificationUri: string; verificationUriComplete?: string };
}

/** What the servers' authorizations have brought, sealed in the store, and the renewal of their tokens. */
export class Grants {
  readonly #renewals = new Map<string, Promise<string>>();

  constructor(
    private readonly services: ContextServices,
    private readonly table: McpServerTable,
  ) {}

  /** One that was sealed on another machine counts as expired, so the user is asked again. */
  of(serverId: string): Grant {
    const sealed = this.table.find(serverId)?.grant;
    const opened = sealed ? this.services.secrets.open(sealed) : "{}";
    const grant: Grant = opened === undefined ? { tokens: "expired" } : JSON.parse(opened);
    if (grant.attempt?.status === "pending" && grant.attempt.expiresAt <= this.services.surroundings.now()) {
      grant.attempt.status = "expired";
    }
    return grant;
  }

  change(serverId: string, changes: Grant): void {
    const grant = this.services.secrets.seal(JSON.stringify({ ...this.of(serverId), ...changes }));
    this.table.update(serverId, { grant, lastError: null });
  }

  noteMissingScopes(serverId: string, scopes: string[]): void {
    this.change(serverId, { demandedScopes: union(this.of(serverId).demandedScopes ?? [], scopes) });
  }

  standingOf(serverId: string): McpServerStatus["authStatus"] {
    const { tokens, attempt } = this.of(serverId);
    if (attempt?.status === "pending") return "pending";
    const now = this.services.surroundings.now();
    if (typeof tokens === "object" && (tokens.refreshToken || (tokens.expiresAt ?? now) >= now)) return "authenticated";
    if (attempt?.status === "denied" || attempt?.status === "failed") return "failed";
    return tokens || attempt ? "expired" : "unknown";
  }

  tokensFrom(client: OAuthClient, answer: TokenAnswer, earlier?: Tokens): Tokens {
    const { access_token: accessToken, refresh_token, expires_in } = answer;
    const expiresAt = expires_in ? this.services.surroundings.now() + expires_in * 1000 : undefined;
    return { client, accessToken, refreshToken: refresh_token ?? earlier?.refreshToken, expiresAt };
  }

  /** Renewed when it is about to end or is the one that was refused. A refresh token works once, so callers share that. */
  async accessToken(serverId: string, refused?: string): Promise<string> {
    const { tokens } = this.of(serverId);
    if (typeof tokens !== "object") throw new McpFailure("MCP_OAUTH_REQUIRED");
    const { accessToken, refreshToken, expiresAt = Number.POSITIVE_INFINITY } = tokens;
    const isEnding = refreshToken && expiresAt - RENEWAL_MARGIN_MS <= this.services.surroundings.now();
    if (accessToken !== refused && !isEnding) return accessToken;
    const key = `${serverId} ${accessToken}`;
    const renewal = this.#renewals.get(key) ?? this.#renew(serverId, tokens).finally(() => this.#renewals.delete(key));
    this.#renewals.set(key, renewal);
    return renewal;
  }

  async #renew(serverId: string, tokens: Tokens): Promise<string> {
    const { life } = this.services;
    const { client, refreshToken: refresh_token } = tokens;
    const answer = refresh_token
      ? await requestTokens(client, { grant_type: "refresh_token", refresh_token }, life)
      : undefined;
    life.throwIfAborted();
    const held = this.of(serverId).tokens;
    if (typeof held !== "object" || held.accessToken !== tokens.accessToken) {
      throw new McpFailure("MCP_OPERATION_SUPERSEDED");
    }
    this.change(serverId, { tokens: answer?.ok ? this.tokensFrom(client, answer.value, tokens) : "expired" });
    if (!answer?.ok) throw new McpFailure("MCP_OAUTH_REQUIRED", "its authorization has expired");
    return answer.value.access_token;
  }
}
