import { errorMessage } from "#shared/errorMessage.ts";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { asRecord, firstText } from "#shared/looseRecords.ts";
import { type BrowserManagementClient, withRequestTimeout } from "./BrowserManagementClient.ts";
import type { StoreUser } from "./StoreInfo.ts";
import { buildBrowserManagementHeaders } from "./serviceHeaders.ts";

const PATH = "/identity/v1/auth/me";

export interface IdentityProfile {
  user: StoreUser;
  companyName?: string;
}

/** The signed-in member. Never fails: a store runs without their name, too. */
export async function fetchIdentityProfile(client: BrowserManagementClient): Promise<IdentityProfile | null> {
  try {
    return await withRequestTimeout("identity", client.timeoutMs, (signal) => askIdentityService(client, signal));
  } catch (error) {
    const details = { error: errorMessage(error), ...summarizeError(error) };
    client.logBrowserMode("warn", "[identity] auth:me failed", details);
    return null;
  }
}

async function askIdentityService(
  client: BrowserManagementClient,
  signal: AbortSignal,
): Promise<IdentityProfile | null> {
  const { fetchImpl, logBrowserMode } = client;
  const companyId = client.getCompanyId();
  const accessToken = await raceWithSignal(client.getAccessToken(), signal);
  const given = { auth: accessToken ? "present" : "missing", company: companyId ? "present" : "missing" };
  if (!accessToken || !companyId) {
    logBrowserMode("warn", "[identity] auth:me skipped", { url: PATH, ...given });
    return null;
  }

  const url = client.baseUrl.replace(/\/browser$/, "") + PATH;
  const response = await fetchImpl(url, { headers: buildBrowserManagementHeaders({ accessToken, companyId }), signal });
  const text = await response.text();
  const body = response.ok ? JSON.parse(text) : null;
  const user = userOf(body);
  logBrowserMode(user ? "log" : "warn", "[identity] auth:me", {
    method: "GET",
    url,
    status: response.status,
    ...given,
    resolvedUser: user !== null,
    ...(response.ok && !user && { reason: "missing-user-id" }),
  });
  return user && { user, companyName: firstText(asRecord(body).workspace, "name") };
}

function userOf(body: unknown): StoreUser | null {
  const { member, account } = asRecord(body);
  const id = firstText(body, "memberId") ?? firstText(member, "id") ?? firstText(body, "accountId");
  if (!id) return null;
  const name = firstText(member, "displayName") ?? firstText(account, "email") ?? id;
  const avatars = [member, account, body].map((record) => firstText(record, "avatarUrl", "avatar", "avatarURL"));
  const avatarUrl = avatars.find(Boolean);
  return { id, name, ...(avatarUrl && { avatarUrl }) };
}
