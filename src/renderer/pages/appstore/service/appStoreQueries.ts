/*
 * Reads App Store data through a cache that components share. The hooks decide whether there is
 * enough to ask with, some after trimming their arguments, and leave the rest to
 * `useAppStoreQuery`, which builds the cache key, calls the client's method of that name and marks
 * failures for reporting.
 */
import { type UseQueryResult, useQuery } from "@tanstack/react-query";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { buildObservabilityMeta } from "../../../shell/operations/queryClient.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import type { ComposioAccountQuery } from "./accountRecords.ts";
import {
  type AccountPageQuery,
  type AmazonScAccountQuery,
  appStoreClient,
  type StandardAccountQuery,
  type TikTokAccountQuery,
  withoutBlanks,
} from "./appStoreClient.ts";

interface QueryOptions {
  enabled: boolean;
}

type Service = typeof service;
type Operation = keyof Service;
/**
 * Derived from the client's method, so a hook's type follows when the method's answer changes.
 */
type AnswerOf<Name extends Operation> = Awaited<ReturnType<Service[Name]>>;

const FRESH_MS = 30_000;
/** Without an account list or a list of managers, the page works all the same: nobody needs to hear of it. */
const UNREPORTED: Operation[] = ["getComposioAccounts", "listResourceManagers"];

const service = appStoreClient.withObservation(DEFERRED_OBSERVATION);

export function useEnterpriseApps() {
  return useAppStoreQuery("listEnterpriseApps", [], true);
}

export function useApplicationDetail(appCode: string) {
  // A code with spaces around it shares the cache entry of the trimmed one, and a blank code sends
  // nothing.
  const code = appCode.trim();
  return useAppStoreQuery("getApplication", [code], code !== "");
}

export function useApplicationAccounts(given: StandardAccountQuery, { enabled }: QueryOptions) {
  // Cleaned before it becomes part of the key: a name filter of spaces finds the same entry as no
  // filter. A blank `appCode` is dropped, which turns the query off.
  const query = withoutBlanks(given);
  return useAppStoreQuery("getAccounts", [query], enabled && Boolean(query.appCode));
}

export function useTikTokAccounts(given: TikTokAccountQuery, { enabled }: QueryOptions) {
  const query = withoutBlanks(given);
  return useAppStoreQuery("getTikTokAccounts", [query], enabled && Boolean(query.appId));
}

export function useAmazonScAccounts(given: AmazonScAccountQuery, { enabled }: QueryOptions) {
  const query = withoutBlanks(given);
  return useAppStoreQuery("getAmazonScAccounts", [query], enabled && Boolean(query.appId));
}

export function useComposioAccounts(query: ComposioAccountQuery, { enabled }: QueryOptions) {
  return useAppStoreQuery("getComposioAccounts", [query], enabled);
}

export function useLingxingAccounts(query: AccountPageQuery, { enabled }: QueryOptions) {
  return useAppStoreQuery("getLingxingAccounts", [query], enabled);
}

export function useResourceManagers(resourceCode: string) {
  return useAppStoreQuery("listResourceManagers", [resourceCode], resourceCode !== "");
}

/** Kept for this member alone: somebody else in the same company may see other applications. */
function useAppStoreQuery<Name extends Operation>(
  operation: Name,
  args: Parameters<Service[Name]>,
  enabled: boolean,
): UseQueryResult<AnswerOf<Name>> {
  const context = useAppState(({ access }) => access.context);
  // The compiler can't tie a method chosen by `Name` to its own arguments, so the cast states it.
  const call = service[operation] as (...given: Parameters<Service[Name]>) => Promise<AnswerOf<Name>>;
  // The arguments that are sent are also in the key; leave one out, and another query's answer
  // could be shown. Without a context the key has no member, and nothing is fetched.
  return useQuery({
    queryKey: ["appstore", context?.accountId, context?.companyId, context?.memberId, operation, ...args],
    queryFn: () => call(...args),
    staleTime: FRESH_MS,
    enabled: enabled && context !== null,
    meta: UNREPORTED.includes(operation) ? undefined : buildObservabilityMeta("appstore", operation, "query"),
  });
}
