import { useQuery } from "@tanstack/react-query";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { dashboardTreeClient } from "./dashboardClients.ts";

export const analysisQueryKeys = {
  all: ["analysis"],
  tree: ["analysis", "tree"],
  recent: ["analysis", "recent"],
  templates: ["analysis", "templates"],
} as const;

const TREE_FRESH_MS = 30_000;

/** Its value is the agent's last snapshot of the whole tree. */
export function useDashboardTree() {
  return useQuery({
    queryKey: analysisQueryKeys.tree,
    queryFn: () => dashboardTreeClient.getSnapshot(),
    staleTime: TREE_FRESH_MS,
    enabled: useAgentContextReady(),
  });
}

function useAgentContextReady(): boolean {
  return useAppState(({ agentReady, contextReady }) => agentReady && contextReady);
}
