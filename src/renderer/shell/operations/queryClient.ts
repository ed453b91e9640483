import { anyFields, check, openRecord, z } from "@korvane/protocol";
import {
  MutationCache,
  notifyManager,
  type Query,
  QueryCache,
  QueryClient,
  type QueryKey,
} from "@tanstack/react-query";
import type { FailureReport } from "#shared/failures/FailureReporter.ts";
import { isWorthRetrying } from "../http/isWorthRetrying.ts";
import { createOperationReport, reportOperationFailure, type SourceContext } from "./reportOperationFailure.ts";

const MAX_RETRIES = 3;
/** Even when the last of them runs into its time limit of 10 s, the user learns of it within 15. */
const RETRY_DELAY_MS = 1_500;

const QueryObservabilityMeta = openRecord({
  feature: z.string(),
  operation: z.string(),
  criticality: z.enum(["critical", "background"]),
  /** Who reports the failure. With "operation" the observed call does, and the caches keep quiet. */
  owner: z.enum(["query", "mutation", "operation"]),
  sourceContext: anyFields.optional(),
});
export type QueryObservabilityMeta = z.infer<typeof QueryObservabilityMeta>;

type Owner = QueryObservabilityMeta["owner"];

/** The `meta` of a query or mutation whose final failure is to be reported. */
export function buildObservabilityMeta(
  feature: string,
  operation: string,
  owner: Owner,
  sourceContext?: SourceContext,
): { observability: QueryObservabilityMeta } {
  return {
    observability: { feature, operation, owner, criticality: "critical", ...(sourceContext && { sourceContext }) },
  };
}

export const queryClient = createQueryClient();

/** Nothing read under one agent context is shown under the next. `clear()` would leave mounted queries waiting for ever. */
export function resetQueryCache(): void {
  forgetUnusedQueries();
  notifyManager.batch(() => {
    for (const query of queryClient.getQueryCache().getAll()) query.reset();
  });
  // Pages of the context before are still mounted, and about to close. Who asks again is whoever is there after that.
  setTimeout(() => queryClient.refetchQueries({ type: "active", predicate: isUnread }));
}

/** For a context that is merely lost: what is on screen stays until there is an agent to ask. */
export function forgetUnusedQueries(): void {
  queryClient.removeQueries({ predicate: (query) => query.getObserversCount() === 0 });
}

/** For after a change that the caches can't know of. */
export async function rereadQueries(queryKey: QueryKey): Promise<void> {
  // A first reading that is under way would be kept, and its answer may be from before the change.
  await queryClient.cancelQueries({ queryKey });
  await queryClient.invalidateQueries({ queryKey });
}

function isUnread({ state }: Query): boolean {
  return state.status === "pending" && state.fetchStatus === "idle";
}

function createQueryClient(): QueryClient {
  const baseReports = new WeakMap<object, FailureReport>();
  function onStart(work: { meta?: Record<string, unknown> }, owner: Owner): void {
    const meta = check(QueryObservabilityMeta, work.meta?.observability);
    if (!meta.ok || meta.value.owner !== owner) return;
    baseReports.set(work, createOperationReport(meta.value.feature, meta.value.operation, meta.value.sourceContext));
  }
  function onFailure(error: unknown, work: object): void {
    const base = baseReports.get(work);
    baseReports.delete(work);
    if (base) reportOperationFailure(error, { ...base, stage: "final" });
  }

  const queryCache = new QueryCache({ onError: onFailure });
  queryCache.subscribe((event) => {
    if (event.type === "updated" && event.action.type === "fetch") onStart(event.query, "query");
  });
  const mutationCache = new MutationCache({
    onMutate: (_variables, mutation) => onStart(mutation, "mutation"),
    onError: (error, _variables, _context, mutation) => onFailure(error, mutation),
  });
  // The library would hold all work back while offline: a cloud call would never fail, and the agent needs no network.
  const defaultOptions = {
    queries: {
      networkMode: "always",
      refetchOnReconnect: true,
      retry: (failures: number, error: Error) => failures < MAX_RETRIES && isWorthRetrying(error),
      retryDelay: RETRY_DELAY_MS,
    },
    mutations: { networkMode: "always" },
  } as const;
  return new QueryClient({ queryCache, mutationCache, defaultOptions });
}
