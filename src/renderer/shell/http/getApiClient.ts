/*
 * Keeps one API client per base address for as long as the page lives. The clients share the token
 * and company id of the held session, so a token that one stores is what the others read next.
 */
import { pageSettings } from "../pageSettings.ts";
import { type ApiClient, createApiClient } from "./ApiClient.ts";
import { getCurrentAccessToken, getCurrentCompanyId, setCurrentAccessToken } from "./heldSession.ts";

const clients = new Map<string, ApiClient>();

/** The page's one client for a base address, by default the business API's. */
export function getApiClient(baseUrl = ""): ApiClient {
  const { business, gateway, testTag } = pageSettings();
  // Trailing slashes go before the lookup, so "/x//" and "/x" find the same client; a blank base
  // falls back to the business address.
  const base = (baseUrl.trim() || business.url).replace(/\/+$/, "");
  const client =
    clients.get(base) ??
    createApiClient({
      baseUrl: base,
      serviceOrigins: [business, gateway].filter(({ configured }) => configured).map(({ url }) => new URL(url).origin),
      getAccessToken: getCurrentAccessToken,
      setAccessToken: setCurrentAccessToken,
      getCompanyId: getCurrentCompanyId,
      testTag,
      ensureFreshSession: (input) => window.authAPI.ensureFreshSession(input),
    });
  clients.set(base, client);
  return client;
}
