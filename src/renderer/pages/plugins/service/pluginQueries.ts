/*
 * React Query hooks by which components read plugin data from the agent, and the call that marks
 * this data stale. A hook passes a query builder to `useScopedQuery`, which fills in the current
 * account and company and hands the result to `useQuery`. Both ids are part of each key, so what
 * is cached for one company isn't shown for another.
 */
import type { AppContext } from "@korvane/protocol";
import { type QueryKey, useQuery } from "@tanstack/react-query";
import { DEFERRED_OBSERVATION } from "../../../shell/operations/observeOperation.ts";
import { buildObservabilityMeta, queryClient } from "../../../shell/operations/queryClient.ts";
import { useReadyScope } from "../../../shell/state/sessionScope.ts";
import { pluginQueryKeys as keys } from "./pluginQueryKeys.ts";
import { pluginsService } from "./pluginsService.ts";

interface QueryOptions {
  enabled: boolean;
}

/**
 * `retry` can only be switched off here. Left out, the query client's own default holds.
 */
interface PluginQuery<Data> {
  queryKey: QueryKey;
  queryFn(): Promise<Data>;
  staleTime: number;
  retry?: false;
  meta: Record<string, unknown>;
}

/**
 * Used while no scope is ready: a hook must run on each render, so `useQuery` then gets a disabled
 * query instead of none.
 */
const NOBODY: AppContext = { accountId: "", companyId: "" };

const service = pluginsService.withObservation(DEFERRED_OBSERVATION);

/** As the agent lists them. */
export function usePluginList() {
  return useScopedQuery({ enabled: true }, (scope) => ({
    queryKey: keys.list(scope.accountId, scope.companyId),
    queryFn: service.listPlugins,
    staleTime: 5_000,
    meta: metaOf("listPlugins", scope),
  }));
}

export function usePluginHealth(pluginName: string, options: QueryOptions) {
  return useScopedQuery(options, ({ accountId, companyId }) => pluginHealthQuery(accountId, companyId, pluginName));
}

/**
 * Apart from its hook because `pluginSlots` hands it to the shell too. With one key for both, they
 * share a cache entry.
 */
export function pluginHealthQuery(accountId: string, companyId: string, pluginName: string) {
  return {
    queryKey: keys.health(accountId, companyId, pluginName),
    queryFn: () => service.getPluginHealth(pluginName),
    staleTime: 10_000,
    meta: metaOf("getPluginHealth", { accountId, companyId }),
  };
}

export function usePluginUpdate(pluginName: string, options: QueryOptions) {
  return useScopedQuery(options, (scope) => ({
    queryKey: keys.update(scope.accountId, scope.companyId, pluginName),
    queryFn: () => service.getPluginUpdate(pluginName),
    staleTime: 10_000,
    meta: metaOf("getPluginUpdate", scope),
  }));
}

export function usePluginSkills(pluginName: string, options: QueryOptions) {
  return useScopedQuery(options, (scope) => ({
    queryKey: keys.skills(scope.accountId, scope.companyId, pluginName),
    queryFn: () => service.listPluginSkills(pluginName),
    staleTime: 10_000,
    meta: metaOf("listPluginSkills", scope),
  }));
}

/** Whose account the plugin acts for. Asked once: without an authorization, asking again brings none. */
export function usePluginUserProfile(pluginName: string, options: QueryOptions) {
  return useScopedQuery(options, (scope) => ({
    queryKey: keys.userProfile(scope.accountId, scope.companyId, pluginName),
    queryFn: () => service.getPluginUserProfile(pluginName),
    staleTime: 30_000,
    retry: false,
    meta: metaOf("getPluginUserProfile", scope),
  }));
}

/** Everything that is known of this company's plugins. */
export function reloadPlugins({ accountId, companyId }: AppContext): void {
  // Keys match by prefix, so this reaches the list and each plugin's health, update, skills and
  // profile. Queries in use are fetched again now, the others when next used. Nobody waits for it:
  // callers go on while the old data still shows.
  void queryClient.invalidateQueries({ queryKey: keys.all(accountId, companyId) });
}

/** Asks nothing until the agent serves the signed-in company. */
function useScopedQuery<Data>({ enabled }: QueryOptions, queryOf: (scope: AppContext) => PluginQuery<Data>) {
  const scope = useReadyScope();
  // `enabled` has to follow the spread and needs both conditions, so a caller's `true` starts no
  // request under the key of `NOBODY`.
  return useQuery({ ...queryOf(scope ?? NOBODY), enabled: scope !== null && enabled });
}

function metaOf(operation: keyof typeof service, { accountId, companyId }: AppContext) {
  return buildObservabilityMeta("plugins", operation, "query", { accountId, companyId });
}
