import type { BoardTreeDeleteMode, BoardTreeNode } from "@korvane/protocol";
import { type ReactNode, useState } from "react";
import { fromHere } from "../../../workbench/open/fromHere.ts";
import type { OpenTabOptions } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { closeBoardTabs } from "../service/boardTabs.ts";
import { findTreeNode, whatGoesWith } from "../service/boardTree.ts";
import { useCreateAnalysisNode, useDeleteBoardTreeNode, useRenameBoardTreeNode } from "../service/boardTreeChanges.ts";
import { BoardTreeDeleteDialog } from "./BoardTreeDeleteDialog.tsx";

export interface BoardTreeEditing {
  /** Of the group that is being named. Null is the top level; undefined, that there is none. */
  newGroupParentId: string | null | undefined;
  /** Does nothing while another group is being named. */
  startNewGroup(parentId: string | null): void;
  finishNewGroup(name: string | null): void;
  rename(nodeId: string, name: string): void;
  askToDelete(node: BoardTreeNode): void;
}

interface TreeEditingListeners {
  onCreated(node: BoardTreeNode, options: OpenTabOptions): void;
  /** Their tabs are closed already. */
  onDeleted(gone: ReturnType<typeof whatGoesWith>): void;
}

/** What can be done with a tree's rows. The dialog is to be drawn beside them. */
export function useBoardTreeEditing(
  nodes: BoardTreeNode[],
  { onCreated, onDeleted }: TreeEditingListeners,
): { editing: BoardTreeEditing; dialog: ReactNode } {
  const [newGroupParentId, setNewGroupParentId] = useState<string | null>();
  const [toDelete, setToDelete] = useState<BoardTreeNode>();
  const creation = useCreateAnalysisNode();
  const renaming = useRenameBoardTreeNode();
  const deletion = useDeleteBoardTreeNode();

  async function finishNewGroup(name: string | null) {
    if (name && newGroupParentId !== undefined) {
      const getOptions = fromHere();
      // The user has been told of a failure.
      const snapshot = await creation.mutateAsync({ parentNodeId: newGroupParentId, name }).catch(() => null);
      const created = findTreeNode(snapshot?.tree.nodes ?? [], snapshot?.affectedNode?.nodeId ?? null);
      if (created) onCreated(created.node, getOptions());
    }
    setNewGroupParentId(undefined);
  }

  async function remove({ nodeId }: BoardTreeNode, mode: BoardTreeDeleteMode) {
    const gone = whatGoesWith(nodes, nodeId, mode);
    try {
      await deletion.mutateAsync({ nodeId, mode, affectedNodeIds: gone.nodeIds });
      closeBoardTabs(gone.nodeIds);
      onDeleted(gone);
    } catch {
      // The user has been told.
    } finally {
      setToDelete(undefined);
    }
  }

  return {
    editing: {
      newGroupParentId,
      startNewGroup: (parentId) => setNewGroupParentId((current) => (current === undefined ? parentId : current)),
      finishNewGroup,
      rename: (nodeId, name) => renaming.mutate({ nodeId, name }),
      askToDelete: setToDelete,
    },
    dialog: toDelete && (
      <BoardTreeDeleteDialog
        nodeName={toDelete.name}
        hasChildren={toDelete.children.length > 0}
        isDeleting={deletion.isPending}
        onConfirm={(mode) => remove(toDelete, mode)}
        onClose={() => setToDelete(undefined)}
      />
    ),
  };
}
