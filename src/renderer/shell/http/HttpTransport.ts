/*
 * Sends requests with an access token and renews that token when an answer calls for it. A request
 * runs through attempt, which waits for a running refresh, sends, and either returns the answer or
 * hands the failure to awaitNewTokens and then calls itself again. The version number, the last
 * refresh error and the pending refresh are shared by the requests of one instance, which is how
 * they settle on a single refresh.
 */
import { AuthRefreshError, BusinessError, type BusinessFailure, HttpError, normalizeHttpError } from "./apiErrors.ts";
import { type HttpVerbs, httpVerbs } from "./httpVerbs.ts";
import { type ApiRequestConfig, type ApiResponse, DEFAULT_REQUEST_TIMEOUT_MS, sendRequest } from "./sendRequest.ts";

type MaybePromise<Value> = Value | Promise<Value>;

export interface AuthTokens {
  accessToken: string;
  refreshToken?: string;
}

export interface RefreshRequest {
  /** Adds no token and never refreshes. */
  transport: HttpVerbs<ApiRequestConfig, ApiResponse>;
  failedRequest: HttpError;
  refreshToken: string | null;
}

export interface HttpTransportOptions {
  baseURL: string;
  headers?: Record<string, string>;
  timeoutMs?: number;
  getAccessToken?(): MaybePromise<string | null>;
  getRefreshToken?(): MaybePromise<string | null>;
  setTokens?(tokens: AuthTokens): MaybePromise<void>;
  clearTokens?(): MaybePromise<void>;
  refresh?(request: RefreshRequest): Promise<AuthTokens>;
  getAuthorizationHeader?(token: string): string;
  /**
   * When given, its answer decides alone and skipAuthToken isn't looked at.
   */
  shouldAttachToken?(config: ApiRequestConfig): boolean;
  authRefresh?: {
    statusCodes?: number[];
    shouldRefresh?(error: HttpError, request: { config: ApiRequestConfig }): boolean;
    /**
     * Replays per request; the default of 1 means two sends at most.
     */
    maxRetries?: number;
  };
  onAuthRefreshError?(error: AuthRefreshError): MaybePromise<void>;
  parseBusinessError?(response: ApiResponse): BusinessFailure | null | undefined;
}

export function createHttpTransport(options: HttpTransportOptions): HttpTransport {
  return new HttpTransport(options);
}

/** Sends requests with the access token. All that meet an expired token share one refresh, and go again after it. */
export class HttpTransport {
  /** Rises with every change of the tokens, so that a request can tell whether it went out with older ones. */
  private version = 0;
  private lastRefreshError: AuthRefreshError | null = null;
  /** Those who wait on it are the replay queue: they go on in the order they came, or all fail with its error. */
  private refreshing: Promise<void> | null = null;

  constructor(private readonly options: HttpTransportOptions) {}

  /** Resolves with the answer's body. */
  async request(config: ApiRequestConfig): Promise<unknown> {
    return (await this.rawRequest(config)).data;
  }

  rawRequest(config: ApiRequestConfig): Promise<ApiResponse> {
    return this.attempt(config, 0).catch((error) => Promise.reject(normalizeHttpError(error)));
  }

  async setAuthTokens(tokens: AuthTokens): Promise<void> {
    // Stored first, so that whoever sees the new version also reads the new token.
    await this.options.setTokens?.(tokens);
    this.noteTokenChange(null);
  }

  async clearAuthTokens(): Promise<void> {
    await this.options.clearTokens?.();
    this.noteTokenChange(null);
  }

  private async attempt(config: ApiRequestConfig, retryCount: number): Promise<ApiResponse> {
    const { getAccessToken, getAuthorizationHeader = (token) => `Bearer ${token}`, shouldAttachToken } = this.options;
    const carriesToken = shouldAttachToken?.(config) ?? !config.skipAuthToken;
    if (this.refreshing && carriesToken && !config.skipAuthRefresh) await this.refreshing;

    // Read before the token: if the tokens change during that read, the request counts as sent
    // with older ones and is replayed instead of starting another refresh.
    const sentVersion = this.version;
    const token = carriesToken && (await getAccessToken?.());
    const response = await this.send(config, token ? getAuthorizationHeader(token) : null);
    if (isSuccess(response)) {
      // Thrown outside the refresh path, so a business failure never leads to a replay.
      const failure = this.options.parseBusinessError?.(response);
      if (failure) throw new BusinessError(failure, response.status);
      return response;
    }

    const error = new HttpError(response);
    await this.awaitNewTokens(error, config, retryCount, sentVersion);
    return this.attempt(config, retryCount + 1);
  }

  /** Throws when sending the request again can't help. */
  private async awaitNewTokens(error: HttpError, config: ApiRequestConfig, retryCount: number, sentVersion: number) {
    const { refresh, authRefresh: { statusCodes = [401], shouldRefresh, maxRetries = 1 } = {} } = this.options;
    // shouldRefresh, when given, replaces the status list altogether, even by saying no.
    const isEligible = shouldRefresh?.(error, { config }) ?? statusCodes.includes(error.status);
    if (!refresh || config.skipAuthRefresh || !isEligible || retryCount >= maxRetries) throw error;
    // Sent at version 0 and refused after a refresh made it 1: a failed refresh passes its error
    // on, a good one means going again with the new token.
    if (sentVersion < this.version) {
      if (this.lastRefreshError) throw this.lastRefreshError;
      return;
    }
    // The first to get here starts the refresh and later ones join it. The field is emptied on
    // success and failure alike, so the next expiry can start a new one.
    this.refreshing ??= this.refreshTokens(refresh, error).finally(() => {
      this.refreshing = null;
    });
    await this.refreshing;
  }

  private async refreshTokens(refresh: (request: RefreshRequest) => Promise<AuthTokens>, failedRequest: HttpError) {
    try {
      const refreshToken = (await this.options.getRefreshToken?.()) ?? null;
      // Goes around attempt, as a refresh call that waited for the running refresh would wait for
      // itself.
      const transport = httpVerbs((config) => this.sendPlain(config));
      await this.setAuthTokens(await refresh({ transport, failedRequest, refreshToken }));
    } catch (cause) {
      const error = cause instanceof AuthRefreshError ? cause : new AuthRefreshError(cause);
      await this.options.clearTokens?.();
      // Noted together with the error, where clearAuthTokens would note null: late refusals would
      // then be replayed instead of failing with it.
      this.noteTokenChange(error);
      // A listener's own failure must not hide why the refresh failed.
      await Promise.allSettled([(async () => this.options.onAuthRefreshError?.(error))()]);
      throw error;
    }
  }

  private noteTokenChange(refreshError: AuthRefreshError | null): void {
    this.version++;
    this.lastRefreshError = refreshError;
  }

  private async sendPlain(config: ApiRequestConfig): Promise<ApiResponse> {
    const response = await this.send(config, null);
    if (!isSuccess(response)) throw new HttpError(response);
    return response;
  }

  private send(config: ApiRequestConfig, authorization: string | null): Promise<ApiResponse> {
    const { baseURL, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS } = this.options;
    const headers = new Headers(this.options.headers);
    // Later ones win, whatever the case of their names: the request's headers replace the
    // defaults, and the token's header replaces both.
    for (const [name, value] of new Headers(config.headers)) headers.set(name, value);
    if (authorization) headers.set("Authorization", authorization);
    return sendRequest(baseURL, { ...config, timeoutMs: config.timeoutMs ?? timeoutMs }, headers);
  }
}

function isSuccess({ status }: ApiResponse): boolean {
  return status >= 200 && status < 300;
}
