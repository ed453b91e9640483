/*
 * Calls the identity service over HTTP and turns its answers into checked values. Each operation
 * goes through one send function, which sets the headers and the time limit and throws an
 * AuthApiError for a status outside 200-299. Successful bodies are then checked against a record,
 * except for logout, whose body isn't read. The code in an AuthApiError later decides whether the
 * session is over. Callers pass in fetch, so it can be instrumented or replaced.
 */
import { type Check, checked, nonBlankText, openRecord, positiveInteger, strictRecord, z } from "@korvane/protocol";
import type { AuthExpiredReason } from "#shared/auth/sessionRecords.ts";

/**
 * Used as it stands for a refresh, where a further key such as workspaceId fails the check; the
 * exchange extends it with the keys it allows.
 */
export const AuthTokenResponse = strictRecord({
  accessToken: nonBlankText,
  refreshToken: nonBlankText,
  expiresInSeconds: positiveInteger,
});
export type AuthTokenResponse = z.infer<typeof AuthTokenResponse>;

export interface IdentityProfile {
  accountId: string;
  displayName: string | null;
  companyName: string | null;
  orgUnitId: string | null;
  orgUnitName: string | null;
}

export interface IdentityClient {
  exchangeSession(sessionId: string): Promise<AuthTokenResponse & { companyId: string | null }>;
  /** The given refresh token stops working, also when the answer never arrives. */
  refreshSession(refreshToken: string, companyId: string | null): Promise<AuthTokenResponse>;
  fetchMe(accessToken: string, companyId: string): Promise<IdentityProfile>;
  /** Rejects unless the token's account can work in that company. */
  confirmMembership(accessToken: string, companyId: string): Promise<void>;
  logoutSession(refreshToken: string, companyId: string | null): Promise<void>;
}

/** The identity service has answered, with a status outside 200-299. */
export class AuthApiError extends Error {
  override readonly name = "AuthApiError";

  constructor(
    readonly code: string,
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

const REQUEST_TIMEOUT_MS = 30_000;

/**
 * A code that isn't listed, such as the HTTP_403 made up for an answer without one, doesn't end
 * the session.
 */
const TERMINAL_CODES = new Map<string, AuthExpiredReason>([
  ["SESSION_EXPIRED", "invalid-grant"],
  ["REFRESH_TOKEN_EXPIRED", "invalid-grant"],
  ["REFRESH_TOKEN_REUSE", "revoked"],
  ["ACCOUNT_SUSPENDED", "revoked"],
  ["MEMBER_NOT_FOUND", "revoked"],
  ["WORKSPACE_SUSPENDED", "revoked"],
]);

/**
 * Takes null as well as a missing key, which is why the readers below fall back with ??
 * throughout.
 */
const optionalText = nonBlankText.nullish();
const ExchangeResponse = AuthTokenResponse.extend({ companyId: optionalText, workspaceId: optionalText });
const MeResponse = openRecord({
  accountId: nonBlankText,
  member: openRecord({ displayName: optionalText }).optional(),
  workspace: openRecord({ name: optionalText }).optional(),
  orgUnits: z.array(openRecord({ id: optionalText, name: optionalText })).optional(),
});
const Standing = openRecord({ status: optionalText }).optional();
/**
 * Checks the same "me" answer as the profile does, but asks only for what membership depends on
 * and doesn't demand an accountId.
 */
const MembershipResponse = openRecord({ workspaceId: optionalText, member: Standing, workspace: Standing });

/** Neither retries nor caches. */
export function createIdentityClient(
  baseUrl: string,
  fetch: typeof globalThis.fetch,
  timeoutMs = REQUEST_TIMEOUT_MS,
): IdentityClient {
  const base = resolveIdentityBaseUrl(baseUrl).replace(/\/$/, "");

  // A body makes the request a POST, and its absence a GET. Callers only get a response with a
  // good status.
  async function send(operation: string, given: { body?: object; companyId?: string | null; accessToken?: string }) {
    const response = await fetch(`${base}/identity/v1/auth/${operation}`, {
      method: given.body ? "POST" : "GET",
      headers: {
        "Content-Type": "application/json",
        "X-App-Code": "quorell",
        ...(given.companyId && { "X-Korvane-company-Id": given.companyId }),
        ...(given.accessToken && { Authorization: `Bearer ${given.accessToken}` }),
      },
      body: given.body && JSON.stringify(given.body),
      // Covers the body too: every caller that needs a token waits on one refresh.
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) throw await refusalOf(response);
    return response;
  }

  // Fails in two ways that the diagnostics tell apart: a SyntaxError when the body isn't JSON, and
  // a schema error when it is JSON but doesn't fit the record.
  const read = async <Value>(record: Check<Value>, response: Response) => checked(record, await response.json());

  return {
    async exchangeSession(sessionId) {
      const response = await send("exchange", { body: { sessionId } });
      // Takes both names of the company out of the tokens, so the result has a single companyId:
      // an answer with only workspaceId "c9" gives "c9", and one with neither gives null.
      const { companyId, workspaceId, ...tokens } = await read(ExchangeResponse, response);
      return { ...tokens, companyId: companyId ?? workspaceId ?? null };
    },
    async refreshSession(refreshToken, companyId) {
      return read(AuthTokenResponse, await send("refresh", { body: { refreshToken }, companyId }));
    },
    async fetchMe(accessToken, companyId) {
      const me = await read(MeResponse, await send("me", { accessToken, companyId }));
      // Only the first organisational unit is used; a missing or empty list gives null for both of
      // its fields.
      return {
        accountId: me.accountId,
        displayName: me.member?.displayName ?? null,
        companyName: me.workspace?.name ?? null,
        orgUnitId: me.orgUnits?.[0]?.id ?? null,
        orgUnitName: me.orgUnits?.[0]?.name ?? null,
      };
    },
    async confirmMembership(accessToken, companyId) {
      const me = await read(MembershipResponse, await send("me", { accessToken, companyId }));
      // A missing status counts as active, so only a status that says otherwise rejects: an active
      // member of a workspace marked "suspended" is turned down.
      const isActive = [me.member, me.workspace].every((standing) => (standing?.status ?? "active") === "active");
      // An answer that names no workspace is taken to be about the company that was asked for.
      if (isActive && (me.workspaceId ?? companyId) === companyId) return;
      // Not an AuthApiError, so terminalReasonOf gives undefined for it and it doesn't count as
      // the end of the session.
      throw Object.assign(new Error("The account is no active member of that company"), { code: "NOT_A_MEMBER" });
    },
    async logoutSession(refreshToken, companyId) {
      await send("logout", { body: { refreshToken }, companyId });
    },
  };
}

/** Why the failure ends the session; undefined for one that a later try may not meet. */
export function terminalReasonOf(error: unknown): AuthExpiredReason | undefined {
  return error instanceof AuthApiError ? TERMINAL_CODES.get(error.code) : undefined;
}

function resolveIdentityBaseUrl(given: string): string {
  const value = given.trim();
  if (!value) throw new Error("API origin is required");
  if (!/^https?:\/\//.test(value)) throw new Error(`Unsupported identity base URL: ${value}`);
  return value.replace(/\/$/, "");
}

/**
 * A body that can't be parsed becomes undefined, which Object turns into an empty object, so the
 * lookups below work for whatever was answered.
 */
async function refusalOf(response: Response): Promise<AuthApiError> {
  // A gateway in front of the service answers with a page, not with JSON.
  const body = Object(await response.json().catch(() => undefined));
  const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  // With error "SESSION_EXPIRED" and code "X" the first one wins; with neither, a status of 403
  // gives "HTTP_403".
  const code = text(body.error) || text(body.code) || `HTTP_${response.status}`;
  return new AuthApiError(code, response.status, text(body.message) || response.statusText || code);
}
