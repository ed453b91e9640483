import { queryClient } from "../../../shell/operations/queryClient.ts";
import { openWorkspaceTarget } from "../../../workbench/open/openWorkspaceTarget.ts";
import type { OpenTabOptions } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { analysisQueryKeys } from "./analysisQueries.ts";
import { dashboardTreeClient } from "./dashboardClients.ts";

export interface BoardToOpen {
  nodeId: string;
  url: string;
  name: string;
}

/** Opens the board's tab, and has it remembered among the recent ones. */
export function openAnalysisBoard({ nodeId, url, name }: BoardToOpen, options?: OpenTabOptions): void {
  dashboardTreeClient.openNode({ nodeId }).then(
    () => queryClient.invalidateQueries({ queryKey: analysisQueryKeys.recent }),
    // That a board isn't remembered is no reason to say anything.
    () => {},
  );
  openWorkspaceTarget({ kind: "analysis-board", params: { nodeId, url, name } }, options);
}
