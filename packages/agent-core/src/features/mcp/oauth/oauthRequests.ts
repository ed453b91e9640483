import {
  type Check,
  check,
  isPlainObject,
  type McpClientAuthMethod,
  nonEmptyText,
  openRecord,
  z,
} from "@korvane/protocol";
import { isAcceptedAddress } from "@korvane/settings";
import { fetchBriefly } from "../fetchBriefly.ts";
import { McpFailure } from "../McpFailure.ts";

export const DEVICE_GRANT = "urn:ietf:params:oauth:grant-type:device_code";

/** Who we are to one authorization server, and where it hands out tokens. */
export interface OAuthClient {
  id: string;
  secret?: string;
  authMethod: McpClientAuthMethod;
  tokenEndpoint: string;
  resource?: string;
}

/** The server's own word for a refusal, such as "invalid_grant". */
export type OAuthAnswer<Value> = { ok: true; value: Value } | { ok: false; error: string };

export const TokenAnswer = openRecord({
  access_token: z.string().regex(/^[!-~]+$/),
  refresh_token: nonEmptyText.nullish(),
  expires_in: z.coerce.number().nullish(),
});
export type TokenAnswer = z.infer<typeof TokenAnswer>;

export const requestTokens = (client: OAuthClient, grant: Record<string, string>, signal: AbortSignal) =>
  postAsClient(client, client.tokenEndpoint, grant, TokenAnswer, signal);

export function postAsClient<Value>(
  { id, secret = "", authMethod, resource }: OAuthClient,
  endpoint: string,
  fields: Record<string, string>,
  answer: Check<Value>,
  signal: AbortSignal,
): Promise<OAuthAnswer<Value>> {
  const login = btoa(`${encodeURIComponent(id)}:${encodeURIComponent(secret)}`);
  const headers: Record<string, string> =
    authMethod === "client_secret_basic" ? { authorization: `Basic ${login}` } : {};
  const form = new URLSearchParams({
    ...fields,
    client_id: id,
    ...(authMethod === "client_secret_post" && { client_secret: secret }),
    ...(resource && { resource }),
  });
  const formHeaders = { ...headers, "content-type": "application/x-www-form-urlencoded" };
  return postToAuthorizationServer(endpoint, { headers: formHeaders, body: String(form) }, answer, signal);
}

/** Throws when the server gave no verdict, so that a bad moment never costs a grant. */
export async function postToAuthorizationServer<Value>(
  endpoint: string,
  { headers, body }: { headers: Record<string, string>; body: string },
  answer: Check<Value>,
  signal: AbortSignal,
): Promise<OAuthAnswer<Value>> {
  if (!isAcceptedAddress(endpoint)) {
    throw new McpFailure("MCP_OAUTH_MODE_NOT_SUPPORTED", "its authorization server doesn't use https");
  }
  const init: RequestInit = { method: "POST", headers: { ...headers, accept: "application/json" }, body };
  const response = await fetchBriefly(endpoint, { ...init, redirect: "error" }, signal).catch(() => undefined);
  const given: unknown = await response?.json().catch(() => undefined);
  signal.throwIfAborted();
  const read = check(answer, given);
  if (response?.ok && read.ok) return read;
  const isVerdict = response && response.status < 500 && response.status !== 429;
  if (isVerdict && isPlainObject(given) && typeof given.error === "string") {
    return { ok: false, error: /^\w{1,40}$/.test(given.error) ? given.error : "refused" };
  }
  throw new McpFailure("MCP_CONNECTION_UNAVAILABLE", "its authorization server gave no usable answer");
}
