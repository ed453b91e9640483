import type { AuthSnapshot, EnsureFreshSessionInput } from "@korvane/protocol";
import { TimeoutError, withTimeout } from "es-toolkit";
import { NetworkError } from "./apiErrors.ts";
import { checkForForcedLogout } from "./forcedLogout.ts";
import { type AuthTokens, createHttpTransport } from "./HttpTransport.ts";
import { httpVerbs } from "./httpVerbs.ts";
import {
  type ApiRequestConfig,
  type ApiResponse,
  DEFAULT_REQUEST_TIMEOUT_MS,
  resolveRequestUrl,
} from "./sendRequest.ts";

export interface ApiClientRequest extends ApiRequestConfig {
  skipCompanyHeader?: boolean;
  /** Also sends the company under the identity service's name for it. */
  includeWorkspaceHeader?: boolean;
}

export interface ApiClientOptions {
  baseUrl: string;
  /** The only origins that get the token and the company, and whose word can end the session. */
  serviceOrigins: string[];
  getAccessToken(): string | null;
  setAccessToken(token: string | null): void;
  getCompanyId(): string | null;
  testTag?: string | null;
  ensureFreshSession(input: EnsureFreshSessionInput): Promise<AuthSnapshot>;
}

/** The verbs resolve with the answer's body, which the caller checks against its own record. */
export type ApiClient = ReturnType<typeof createApiClient>;

export const COMPANY_HEADER = "x-korvane-company-id";

export function createApiClient(options: ApiClientOptions) {
  const { baseUrl, serviceOrigins, getAccessToken, setAccessToken, getCompanyId } = options;
  const transport = createHttpTransport({
    baseURL: baseUrl,
    headers: { "X-App-Code": "quorell" },
    getAccessToken,
    setTokens: ({ accessToken }) => setAccessToken(accessToken),
    refresh: () => refreshSession(options),
  });

  async function rawRequest(request: ApiClientRequest): Promise<ApiResponse> {
    const origin = URL.parse(resolveRequestUrl(baseUrl, request.url))?.origin ?? "";
    if (!serviceOrigins.includes(origin)) {
      return transport.rawRequest({ ...request, skipAuthToken: true, skipAuthRefresh: true });
    }
    const companyId = getCompanyId();
    try {
      return await transport.rawRequest(applyContextHeaders(options, request));
    } catch (error) {
      // A late refusal for the company that the user has left says nothing about the present one.
      if (getCompanyId() === companyId) checkForForcedLogout(error);
      throw error;
    }
  }

  return { ...httpVerbs<ApiClientRequest, unknown>(async (request) => (await rawRequest(request)).data), rawRequest };
}

function applyContextHeaders({ getCompanyId, testTag }: ApiClientOptions, request: ApiClientRequest) {
  const { skipCompanyHeader, includeWorkspaceHeader, ...config } = request;
  const headers = new Headers(config.headers);
  const companyId = skipCompanyHeader ? null : getCompanyId();
  if (companyId) headers.set(COMPANY_HEADER, companyId);
  if (companyId && includeWorkspaceHeader) headers.set("x-korvane-workspace-id", companyId);
  if (testTag) headers.set("x-tag-header", testTag);
  return { ...config, headers };
}

/** The refresh token stays in the main process, which does the refresh, and goes on when nobody waits here any more. */
async function refreshSession({ ensureFreshSession, setAccessToken }: ApiClientOptions): Promise<AuthTokens> {
  const { accessToken } = await withTimeout(
    () => ensureFreshSession({ forceRefresh: true, reason: "renderer-401" }),
    DEFAULT_REQUEST_TIMEOUT_MS,
  ).catch((cause) => {
    throw cause instanceof TimeoutError ? new NetworkError("Token refresh timed out", { code: "TIMEOUT" }) : cause;
  });
  if (accessToken) return { accessToken };
  setAccessToken(null);
  throw new Error("SESSION_EXPIRED");
}
