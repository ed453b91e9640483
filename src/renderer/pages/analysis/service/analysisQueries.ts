/*
 * Reads the board tree, the recent nodes and the templates through React Query, under keys that
 * other code uses to refresh them. No reading starts until both the agent and its context are
 * ready.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { nameBoardTabs } from "./boardTabs.ts";
import { dashboardTreeClient } from "./dashboardClients.ts";

/**
 * Keys match by prefix: invalidating "all" reaches the other three, and "recent" reaches the lists
 * of every limit.
 */
export const analysisQueryKeys = {
  all: ["analysis"],
  tree: ["analysis", "tree"],
  recent: ["analysis", "recent"],
  templates: ["analysis", "templates"],
} as const;

const TREE_FRESH_MS = 30_000;
const TEMPLATES_FRESH_MS = 5 * 60_000;

/** Its value is the agent's last snapshot of the whole tree. */
export function useDashboardTree() {
  const reading = useQuery({
    queryKey: analysisQueryKeys.tree,
    queryFn: () => dashboardTreeClient.getSnapshot(),
    staleTime: TREE_FRESH_MS,
    enabled: useAgentContextReady(),
  });
  const { data } = reading;
  // Runs when the snapshot changes, including one that a mutation has put into the cache, so open
  // tabs follow a rename.
  useEffect(() => data && nameBoardTabs(data), [data]);
  return reading;
}

/** The boards and groups that were opened last, newest first. */
export function useRecentBoardNodes(limit: number) {
  return useQuery({
    queryKey: [...analysisQueryKeys.recent, limit],
    queryFn: () => dashboardTreeClient.getRecentOpenNodes({ limit }),
    staleTime: TREE_FRESH_MS,
    enabled: useAgentContextReady(),
  });
}

export function useDashboardTemplates() {
  return useQuery({
    queryKey: analysisQueryKeys.templates,
    // The cache holds the bare list, without the answer around it.
    queryFn: async () => (await window.dashboardInstallAPI.listTemplates()).items,
    staleTime: TEMPLATES_FRESH_MS,
    enabled: useAgentContextReady(),
  });
}

function useAgentContextReady(): boolean {
  return useAppState(({ agentReady, contextReady }) => agentReady && contextReady);
}
