/*
 * Fetches account pages of the applications that share one account form, and finds out which of
 * these the member can use. An answer goes through the envelope check to `toClientAccountPage`,
 * which brings advertising accounts into the common form. The look-up asks page after page for one
 * application at a time, and a failure in any of them ends it.
 */
import { z } from "@korvane/protocol";
import type { ApiClient } from "../../../shell/http/ApiClient.ts";
import { HttpError } from "../../../shell/http/apiErrors.ts";
import { parseWithContract } from "../../../shell/operations/parseWithContract.ts";
import {
  type AmazonAdsAccount,
  AmazonAdsAccountPage,
  type ClientAccount,
  ClientAccountPage,
} from "./accountRecords.ts";
import { parseAppStoreResponse } from "./parseAppStoreResponse.ts";

/** The applications whose accounts come as `ClientAccount`. */
const STANDARD_ACCOUNT_PATHS = new Map([
  ["AMAZON_VC", "/api/client/accounts/amazon-vc/list"],
  ["AMAZON_ADS", "/api/client/accounts/amazon-ads/list"],
]);
const LOOK_UP_PAGE_SIZE = 100;
/** For a service that promises more for ever. */
const MAX_LOOK_UP_PAGES = 1000;

/**
 * Lets `amazon_ads`, with or without spaces around it, match the key `AMAZON_ADS`.
 */
export const normalizeAppCode = (appCode: string) => appCode.trim().toUpperCase();

interface AccountPageRequest {
  currentPage: number;
  pageSize: number;
}

export async function fetchStandardAccounts(
  client: Pick<ApiClient, "post">,
  appCode: string,
  body: AccountPageRequest,
): Promise<ClientAccountPage> {
  const path = STANDARD_ACCOUNT_PATHS.get(normalizeAppCode(appCode));
  // Refused before a request is sent, with a code that callers can test.
  if (!path) {
    const message = `Unsupported standard account app code: ${appCode}`;
    throw Object.assign(new Error(message), { code: "UNSUPPORTED_APP_CODE" });
  }
  // `z.unknown()` opens the envelope and leaves the page unchecked, because its form depends on
  // the application; the next step checks it.
  const data = parseAppStoreResponse(await client.post(path, body, { includeWorkspaceHeader: true }), z.unknown());
  return toClientAccountPage(appCode, data);
}

/** The applications of which the member can use at least one account; all are asked, or the given one. */
export async function findAccessibleAppCodes(client: Pick<ApiClient, "post">, appCode = ""): Promise<string[]> {
  const wanted = normalizeAppCode(appCode);
  // A blank code means both applications. A code without a path leaves none, so the answer is an
  // empty list, not the error that `fetchStandardAccounts` throws.
  const candidates = [...STANDARD_ACCOUNT_PATHS.keys()].filter((code) => !wanted || code === wanted);
  const found: string[] = [];
  try {
    for (const candidate of candidates) if (await hasAccounts(client, candidate)) found.push(candidate);
  } catch (error) {
    // Not the error itself: an answer that it holds names accounts, and this log is uploaded.
    const { message, code } = Object(error);
    const status = error instanceof HttpError ? error.status : undefined;
    console.error("[TemplateAccess] accessible app code lookup failed", { message, code, status });
    throw error;
  }
  console.info("[TemplateAccess] accessible app code lookup completed", { appCodeCount: found.length });
  return found;
}

async function hasAccounts(client: Pick<ApiClient, "post">, appCode: string): Promise<boolean> {
  let accountCount = 0;
  // The last page that the service says it sent; 0 makes the first request ask for page 1.
  let lastPage = 0;
  while (lastPage < MAX_LOOK_UP_PAGES) {
    const request = { currentPage: lastPage + 1, pageSize: LOOK_UP_PAGE_SIZE };
    console.info("[TemplateAccess] request accessible app codes", { appCode, ...request });
    const { currentPage, isMore, data } = await fetchStandardAccounts(client, appCode, request);
    const facts = { appCode, currentPage, pageSize: LOOK_UP_PAGE_SIZE, isMore, appCodeCount: data.length };
    console.info("[TemplateAccess] received accessible app codes", facts);
    accountCount += data.length;
    // A service that overlooks the page number would send the first page for ever.
    if (!isMore || currentPage <= lastPage) break;
    // Taken from the answer, not from the request. If page 2 is asked for and page 1 comes back,
    // `1 <= 1` ends the loop; its accounts are counted twice, which doesn't change whether there
    // are any.
    lastPage = currentPage;
  }
  return accountCount > 0;
}

function toClientAccountPage(appCode: string, data: unknown): ClientAccountPage {
  const context = { source: "http" };
  if (normalizeAppCode(appCode) !== "AMAZON_ADS") {
    return parseWithContract(ClientAccountPage, data, "ClientAccountPageResponse", context);
  }
  const page = parseWithContract(AmazonAdsAccountPage, data, "AmazonAdsAccountPageResponse", context);
  return { ...page, data: page.data.map(toClientAccount) };
}

function toClientAccount(account: AmazonAdsAccount): ClientAccount {
  const { entityId, aliasName, name, accountTypeTag, countryCode, authState, initialSyncEnabled = false } = account;
  // An account with the `name` "Main" and no alias is shown as Main; without either it goes by its
  // id. The country serves as both marketplace id and marketplace code.
  return {
    accountCode: entityId,
    aliasName: aliasName || name || entityId,
    accountEmail: null,
    accountTypeTag,
    entityId,
    marketplaceId: countryCode,
    marketplaceCode: countryCode,
    authState,
    initialSyncEnabled,
  };
}
