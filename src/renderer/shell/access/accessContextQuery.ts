import { checked } from "@korvane/protocol";
import { useQuery } from "@tanstack/react-query";
import type { ApiClient } from "../http/ApiClient.ts";
import { HttpError, NetworkError } from "../http/apiErrors.ts";
import { getApiClient } from "../http/getApiClient.ts";
import { isWorthRetrying } from "../http/isWorthRetrying.ts";
import { useSessionScope } from "../state/sessionScope.ts";
import { isOnline } from "../useOnlineStatus.ts";
import { type AccessContext, AccessContextResponse, toAccessContext } from "./AccessContext.ts";

const REFRESH_MS = 300_000;
const MAX_RETRIES = 2;

export const IDENTITY_ME_KEY = ["identity", "me"] as const;

export function identityMeQueryKey(accountId?: string | null, companyId?: string | null) {
  return [...IDENTITY_ME_KEY, accountId ?? "anonymous", companyId ?? "unknown-company"];
}

export function useAccessContextQuery() {
  const scope = useSessionScope();
  return useQuery({
    queryKey: identityMeQueryKey(scope?.accountId, scope?.companyId),
    queryFn: () => fetchAccessContext(getApiClient()),
    enabled: scope !== null,
    staleTime: REFRESH_MS,
    refetchInterval: REFRESH_MS,
    retry: (failures, error) => failures < MAX_RETRIES && mayPass(error),
  });
}

export async function fetchAccessContext(client: ApiClient): Promise<AccessContext> {
  const answer = await client.get("/identity/v1/auth/me");
  // A page, such as one that tells of maintenance, is no answer of the service, whatever its status says.
  if (typeof answer === "string") throw new HttpError({ status: 200 }, { message: "The service sent a web page" });
  return toAccessContext(checked(AccessContextResponse, answer), "desktop");
}

/** The user waits on the starting screen, so only what a second try can cure gets one. */
function mayPass(error: unknown): boolean {
  return isWorthRetrying(error) && (error instanceof HttpError || (error instanceof NetworkError && isOnline()));
}
