import { checked, nonEmptyText, openRecord } from "@korvane/protocol";
import { HttpError } from "../http/apiErrors.ts";
import { getApiClient } from "../http/getApiClient.ts";
import { getCurrentAccessToken } from "../http/heldSession.ts";
import { openExternalLink } from "../openExternalLink.ts";
import { pageSettings } from "../pageSettings.ts";
import { getAppState } from "../state/useAppStateStore.ts";

const HandoffSession = openRecord({ sessionId: nonEmptyText });

export function webAdminOrigin(): string {
  return new URL(pageSettings().webAdmin.url).origin;
}

/** Path, query and fragment on the console. Whatever is given, the result leads to no other host. */
export function buildWebAdminPath(path: string): string {
  const { webAdmin, testTag } = pageSettings();
  const url = new URL(path, webAdmin.url);
  if (testTag && url.pathname.startsWith("/erp/")) url.searchParams.set("__kv_header_tag", testTag);
  return url.pathname.replace(/^\/+/, "/") + url.search + url.hash;
}

/** Opens the console in the system's browser, as it is: the user may have to sign in there. */
export function openWebAdmin(url = pageSettings().webAdmin.url): Promise<void> {
  return openExternalLink(url);
}

/** Opens a page of the console in the system's browser, signed in to the current company. */
export async function openWebAdminHandoff(path: string): Promise<void> {
  await openWebAdmin(await createHandoffUrl(buildWebAdminPath(path)));
}

/** An address that signs its visitor in, once. Only the session's id is in it. */
export async function createHandoffUrl(targetPath: string): Promise<string> {
  const { companyId } = getAppState().session;
  const answer = await postHandoffSession(getCurrentAccessToken(), companyId, targetPath).catch(async (error) => {
    if (!(error instanceof HttpError && error.status === 401)) throw error;
    // The client's own replay would send the same body, and so hand over the tokens that the refresh has just ended.
    const { accessToken } = await window.authAPI.ensureFreshSession({ forceRefresh: true, reason: "renderer-401" });
    if (!accessToken) throw error;
    return postHandoffSession(accessToken, companyId, targetPath);
  });
  const query = new URLSearchParams(checked(HandoffSession, answer));
  return `${webAdminOrigin()}/desktop/handoff?${query}`;
}

/** The body holds both tokens: it goes to the identity service and into no log or report. */
async function postHandoffSession(accessToken: string | null, workspaceId: string | null, targetPath: string) {
  const refreshToken = await window.authAPI.getRefreshToken();
  const body = { accessToken, refreshToken, workspaceId, purpose: "desktop-open-web", targetPath };
  return getApiClient().post("/identity/v1/auth/sessions", body, { skipCompanyHeader: true, skipAuthRefresh: true });
}
