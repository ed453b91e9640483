import { openRecord, z } from "@korvane/protocol";
import { asRecord, firstExactText, firstNumber, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { type BrowserManagementClient, endpoint, requestBrowserManagement } from "./BrowserManagementClient.ts";
import { refusalOf } from "./managementErrors.ts";

/** As DevTools takes it: with a `url`, or with `domain` and `path`. */
type BrowserCookie = {
  name: string;
  value: string;
  url?: string;
  domain?: string;
  path?: string;
  /** In seconds since 1970. */
  expires?: number;
  httpOnly?: boolean;
  secure?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
  /** Of one that a page keeps for where it is embedded. Without this it would take the place of that page's own. */
  partitionKey?: z.infer<typeof PartitionKey>;
};

const PartitionKey = openRecord({ topLevelSite: z.string(), hasCrossSiteAncestor: z.boolean() });

export interface StoredCookies {
  cookies: BrowserCookie[];
  updatedAt: string | null;
}

/** No time in seconds is this large. */
const MILLISECONDS_FROM = 1e12;

/** Null when the service keeps none yet. */
export async function fetchStoreCookies(
  client: BrowserManagementClient,
  storeId: string,
  envId: string,
): Promise<StoredCookies | null> {
  const response = await requestBrowserManagement(client, cookiesPath(storeId, envId), { logName: "cookies:get" });
  if (response.status === 404) return null;
  if (!response.ok) throw refusalOf(response, "fetch cookies");
  const { cookies, updatedAt } = asRecord(response.body);
  if (!Array.isArray(cookies)) return null;
  return {
    cookies: recordsIn(cookies).flatMap((cookie) => normalizeBackendCookie(cookie) ?? []),
    updatedAt: typeof updatedAt === "string" ? updatedAt : null,
  };
}

/** Replaces what the service keeps: an empty list signs the store out for everybody. */
export async function uploadStoreCookies(
  client: BrowserManagementClient,
  storeId: string,
  envId: string,
  cookies: readonly object[],
): Promise<void> {
  const response = await requestBrowserManagement(client, cookiesPath(storeId, envId), {
    method: "PUT",
    body: { cookies },
    logName: "cookies:put",
  });
  if (response.ok) return;
  client.logBrowserMode("warn", `[browser-management] cookies:put failed: ${response.status}`);
  throw refusalOf(response, "upload cookies");
}

/** The service also keeps cookies that were imported from other programs, in their forms. */
export function normalizeBackendCookie(record: LooseRecord): BrowserCookie | null {
  const name = firstText(record, "name", "cookieName", "key");
  const value = firstExactText(record, "value", "cookieValue");
  const place = placeOf(record);
  if (!name || !value || !place) return null;

  const expires = expiryOf(record);
  const httpOnly = [record.httpOnly, record.http_only].find((flag) => typeof flag === "boolean");
  const givenSameSite = firstText(record, "sameSite", "same_site")?.toLowerCase();
  const sameSite = (["Strict", "Lax", "None"] as const).find((known) => known.toLowerCase() === givenSameSite);
  const { data: partitionKey } = PartitionKey.safeParse(record.partitionKey);
  return {
    name,
    value,
    ...place,
    ...(expires !== undefined && { expires }),
    ...(httpOnly !== undefined && { httpOnly }),
    ...(typeof record.secure === "boolean" && { secure: record.secure }),
    ...(sameSite && { sameSite }),
    ...(partitionKey && { partitionKey }),
  };
}

function placeOf(record: LooseRecord): Pick<BrowserCookie, "url" | "domain" | "path"> | undefined {
  const url = firstText(record, "url");
  if (url) return { url };
  const domain = firstText(record, "domain", "host", "hostname");
  if (!domain) return undefined;
  return /^https?:/.test(domain) ? { url: domain } : { domain, path: firstText(record, "path") ?? "/" };
}

function expiryOf(record: LooseRecord): number | undefined {
  const number = firstNumber(record, "expires", "expirationDate", "expiry");
  if (number !== undefined) return number > MILLISECONDS_FROM ? Math.floor(number / 1000) : number;
  const time = Date.parse(firstText(record, "expiresAt", "expirationTime") ?? "");
  return Number.isNaN(time) ? undefined : Math.floor(time / 1000);
}

function cookiesPath(storeId: string, envId: string): string {
  return endpoint`shops/${storeId}/envs/${envId}/cookies`;
}
