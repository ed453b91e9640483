import type { BoardTreeNode } from "@korvane/protocol";
import { type DragEvent, type HTMLAttributes, useRef, useState } from "react";
import {
  canDropTreeNode,
  type DraggedNode,
  type DropPosition,
  getDropPosition,
  getDropTarget,
  getSubtreeDepth,
} from "../service/boardTree.ts";
import { useMoveAnalysisNode } from "../service/boardTreeChanges.ts";

export type RowDragLook = "dragged" | "refused" | DropPosition;

type RowHandlers = Pick<HTMLAttributes<HTMLElement>, "draggable" | "onDragStart" | "onDragOver" | "onDragEnd">;

export interface BoardTreeDrag {
  lookOf(nodeId: string): RowDragLook | undefined;
  handlersOf(node: BoardTreeNode): RowHandlers;
}

interface Hover {
  nodeId: string;
  look: DropPosition | "refused";
}

/** Moves nodes with the mouse. The area's handlers are for the element around all rows, where a drop counts too. */
export function useBoardTreeDrag(nodes: BoardTreeNode[]) {
  const { mutate: move } = useMoveAnalysisNode();
  // Known at once, while the rows learn of it a frame later.
  const dragged = useRef<DraggedNode>(undefined);
  const [shownDragId, setShownDragId] = useState<string>();
  const [hover, setHover] = useState<Hover>();

  function end() {
    dragged.current = undefined;
    setShownDragId(undefined);
    setHover(undefined);
  }

  function onDragOver(event: DragEvent, nodeId: string) {
    if (!dragged.current) return;
    event.preventDefault();
    // The area around the rows says nothing of where it lands.
    event.stopPropagation();
    const position = getDropPosition(event.clientY, event.currentTarget.getBoundingClientRect());
    const look = canDropTreeNode(nodes, dragged.current, nodeId, position) ? position : "refused";
    event.dataTransfer.dropEffect = look === "refused" ? "none" : "move";
    if (hover?.nodeId !== nodeId || hover.look !== look) setHover({ nodeId, look });
  }

  const drag: BoardTreeDrag = {
    lookOf(nodeId) {
      if (hover?.nodeId === nodeId) return hover.look;
      return nodeId === shownDragId ? "dragged" : undefined;
    },
    handlersOf: (node) => ({
      draggable: true,
      onDragStart({ dataTransfer }) {
        dataTransfer.effectAllowed = "move";
        dataTransfer.setData("text/plain", node.nodeId);
        showNameAtPointer(dataTransfer, node.name);
        dragged.current = { nodeId: node.nodeId, subtreeDepth: getSubtreeDepth(node) };
        // The browser ends a drag whose element changes while it starts.
        requestAnimationFrame(() => setShownDragId(dragged.current?.nodeId));
      },
      onDragOver: (event) => onDragOver(event, node.nodeId),
      onDragEnd: end,
    }),
  };

  const area: HTMLAttributes<HTMLElement> = {
    onDragOver: (event) => dragged.current && event.preventDefault(),
    onDrop(event) {
      const nodeId = dragged.current?.nodeId;
      if (!nodeId) return;
      event.preventDefault();
      const target = hover && hover.look !== "refused" && getDropTarget(nodes, hover.nodeId, hover.look);
      end();
      if (target) move({ nodeId, ...target });
    },
  };

  return { drag, area };
}

/** In place of a picture of the whole row. */
function showNameAtPointer(dataTransfer: DataTransfer, name: string): void {
  const chip = document.createElement("div");
  chip.textContent = name;
  chip.className = "fixed -top-100 max-w-50 truncate rounded-md border bg-background px-2 py-1 text-xs shadow-md";
  document.body.append(chip);
  dataTransfer.setDragImage(chip, chip.offsetWidth / 2, 14);
  requestAnimationFrame(() => chip.remove());
}
