/*
 * Keeps the agent's model catalog in the query cache, with one entry per scope, and wraps it in a
 * handle that reads, refreshes or replaces it. Fetched and handed-in lists pass the same check
 * before they reach the cache.
 */
import type { ModelOption } from "@korvane/protocol";
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useMemo } from "react";
import type { ModelCatalogHandle } from "../../../runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";

/** Leaves the choice to the agent. */
export const AUTO_MODEL = "auto";

const REFRESH_INTERVAL_MS = 5 * 60_000;

const catalogKey = (scope: string) => ["chat-model-catalog", scope];

/** The models that the agent offers in this scope. Every message is checked against them before it goes. */
export function useModelCatalogQuery(transport: ChatTransport, scope: string, enabled: boolean): ModelCatalogHandle {
  const queryClient = useQueryClient();
  const isActive = enabled && transport.listModels !== undefined;
  // A failed fetch isn't repeated at once: the next try comes with the interval or with a call of
  // refresh.
  const { data, refetch } = useQuery({
    queryKey: catalogKey(scope),
    async queryFn() {
      if (!transport.listModels) throw new Error("Model catalog unavailable");
      const models = await transport.listModels();
      if (!isValidModelCatalog(models)) throw new Error("Invalid model catalog");
      return models;
    },
    enabled: isActive,
    refetchInterval: REFRESH_INTERVAL_MS,
    refetchIntervalInBackground: true,
    retry: false,
  });

  return useMemo(
    () => ({
      models: isActive ? data : undefined,
      enabled: isActive,
      scope,
      refresh: refetch,
      update(models) {
        if (!isActive || !isValidModelCatalog(models)) return;
        // A fetch still under way could end later and put its older list over this one.
        void queryClient.cancelQueries({ queryKey: catalogKey(scope), exact: true });
        queryClient.setQueryData(catalogKey(scope), models);
      },
    }),
    [data, isActive, scope, refetch, queryClient],
  );
}

/**
 * There must be an "auto" entry and no blank ref: ["auto", "swift"] passes, while ["swift"],
 * ["auto", " "] and an empty list fail.
 */
export function isValidModelCatalog(models: ModelOption[]): boolean {
  return models.some(({ modelRef }) => modelRef === AUTO_MODEL) && models.every(({ modelRef }) => modelRef.trim());
}
