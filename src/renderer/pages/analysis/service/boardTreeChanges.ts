import type { BoardTreeDeleteMode, BoardTreeSnapshot } from "@korvane/protocol";
import { useMutation } from "@tanstack/react-query";
import { errorMessage } from "#shared/errorMessage.ts";
import { translate } from "../../../i18n/i18n.ts";
import { acquireContextLease } from "../../../shell/operations/contextLease.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { analysisQueryKeys } from "./analysisQueries.ts";
import { dashboardTreeClient } from "./dashboardClients.ts";
import { removeFavoriteBoards, renameFavoriteBoard } from "./favoriteBoards.ts";
import { stripErrorCodePrefix } from "./stripErrorCodePrefix.ts";

export function useCreateAnalysisNode() {
  return useTreeChange(dashboardTreeClient.createNode, "analysis:failedToCreateNode");
}

export function useMoveAnalysisNode() {
  return useTreeChange(dashboardTreeClient.moveNode, "analysis:failedToMoveNode");
}

export function useRenameBoardTreeNode() {
  return useTreeChange(dashboardTreeClient.renameNode, "analysis:failedToRename", ({ nodeId, name }) =>
    renameFavoriteBoard(nodeId, name),
  );
}

export interface BoardDeletion {
  nodeId: string;
  mode: BoardTreeDeleteMode;
  /** All that goes with it. */
  affectedNodeIds: string[];
}

/** Closing the boards' tabs is up to the caller. */
export function useDeleteBoardTreeNode() {
  const remove = ({ nodeId, mode }: BoardDeletion) => dashboardTreeClient.deleteNode({ nodeId, mode });
  return useTreeChange(remove, "analysis:failedToDeleteNode", ({ affectedNodeIds }) => {
    void queryClient.invalidateQueries({ queryKey: analysisQueryKeys.templates });
    return removeFavoriteBoards(affectedNodeIds);
  });
}

/** The agent answers each change with the whole tree, which every page then shows. A failure is told in a toast. */
function useTreeChange<Change>(
  change: (input: Change) => Promise<BoardTreeSnapshot>,
  failureKey: Parameters<typeof translate>[0],
  followUp?: (input: Change) => Promise<void>,
) {
  return useMutation({
    mutationFn: change,
    onMutate: () => acquireContextLease(),
    async onSuccess(snapshot, input, lease) {
      if (lease?.isCurrent() === false) return;
      await showTree(snapshot);
      await followUp?.(input);
    },
    onError(error, _input, lease) {
      if (lease?.isCurrent() === false) return;
      toast.error({ title: translate(failureKey), description: stripErrorCodePrefix(errorMessage(error)) });
    },
  });
}

async function showTree(snapshot: BoardTreeSnapshot): Promise<void> {
  // A reading that is under way may be from before the change.
  await queryClient.cancelQueries({ queryKey: analysisQueryKeys.tree });
  queryClient.setQueryData(analysisQueryKeys.tree, snapshot);
  // They may hold an old name, or a board that is gone.
  void queryClient.invalidateQueries({ queryKey: analysisQueryKeys.recent });
}
