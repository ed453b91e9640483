import { firstText } from "#shared/looseRecords.ts";
import { type BrowserManagementClient, endpoint } from "./BrowserManagementClient.ts";

/** The store's current one-time code. Never fails: without one, the person types it. */
export async function fetchTotpCode(client: BrowserManagementClient, storeId: string): Promise<string | null> {
  try {
    const { ok, status, body } = await client.requestJson(endpoint`shops/${storeId}/totp/code`);
    if (ok) return firstText(body, "code") ?? null;
    if (status !== 404) client.logBrowserMode("warn", `fetchTotpCode failed: ${status}`);
  } catch (error) {
    client.logBrowserMode("warn", "fetchTotpCode error:", error);
  }
  return null;
}
