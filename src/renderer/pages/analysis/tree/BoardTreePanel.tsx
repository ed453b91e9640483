/*
 * Shows the board tree as a scrolling list and joins its two ways of being changed. The drag hook
 * gives handlers for the scrolling area and for the rows, and the editing hook gives the state for
 * new groups, renaming and deletion along with its dialog. Both reach the rows in one `view`
 * object, which each row passes on to its children.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import type { OpenTabOptions } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { BoardTreeGroupInput, BoardTreeRow } from "./BoardTreeRow.tsx";
import { useBoardTreeDrag } from "./useBoardTreeDrag.ts";
import { useBoardTreeEditing } from "./useBoardTreeEditing.tsx";

interface BoardTreePanelProps {
  nodes: BoardTreeNode[];
  selectedNodeId: string | null;
  onNodeOpen(node: BoardTreeNode, options?: OpenTabOptions): void;
}

/** The company's boards, to be opened and put in order. It scrolls in its parent. */
export function BoardTreePanel({ nodes, selectedNodeId, onNodeOpen }: BoardTreePanelProps) {
  const { t } = useTranslation("analysis");
  // `area` belongs on the element that scrolls, while `drag` goes to the rows.
  const { drag, area } = useBoardTreeDrag(nodes);
  // A newGroupParentId of null puts the name field at the end of the top level, and a node's id
  // puts it inside that node's row.
  const { editing, dialog } = useBoardTreeEditing(nodes, {
    onCreated: onNodeOpen,
    // One deletion can take several published boards with it, so each gets its own event; with
    // none published, nothing is sent.
    onDeleted({ publishedNodeIds }) {
      for (const dashboard_id of publishedNodeIds) {
        // Keeps the two values as literal types instead of widening them to string.
        const source = { dashboard_source: "analysis_board", delete_source: "tree_menu" } as const;
        trackTelemetryEvent("dashboard_deleted", { dashboard_id, ...source });
      }
    },
  });
  const view = { selectedNodeId, onNodeOpen, editing, drag };
  return (
    <div className="min-h-0 flex-1 scroll-pt-9 overflow-y-auto px-2 pb-2" {...area}>
      <Button
        variant="ghost"
        size="sm"
        className="surface-frame sticky top-0 z-10 mb-1 w-full justify-start px-2 text-gray-600 text-xs"
        onClick={() => editing.startNewGroup(null)}
      >
        <PlusIcon size={14} />
        {t("newGroup")}
      </Button>
      <ul>
        {nodes.map((node) => (
          <BoardTreeRow key={node.nodeId} node={node} depth={0} view={view} />
        ))}
        {editing.newGroupParentId === null && <BoardTreeGroupInput depth={0} onDone={editing.finishNewGroup} />}
      </ul>
      {dialog}
    </div>
  );
}
