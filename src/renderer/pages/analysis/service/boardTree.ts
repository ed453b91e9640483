import type { BoardTreeDeleteMode, BoardTreeNode } from "@korvane/protocol";

/** Where a node stands. The top level has depth 0 and no parent. */
export interface TreePosition {
  node: BoardTreeNode;
  depth: number;
  parentId: string | null;
  indexInParent: number;
}

/** What is dropped lands above or below a row, or as the last child of its node. */
export type DropPosition = "before" | "after" | "inside";

export const BOARD_TREE_MAX_DEPTH = 3;

/** The upper and lower part of a row, where a drop goes beside its node. */
const EDGE_SHARE = 0.3;

export function findTreeNode(nodes: BoardTreeNode[], nodeId: string | null): TreePosition | undefined {
  return positionsIn(nodes).find(({ node }) => node.nodeId === nodeId);
}

/** The levels below the node. */
export function getSubtreeDepth(node: BoardTreeNode): number {
  return Math.max(...positionsIn([node]).map(({ depth }) => depth));
}

/** What a deletion takes away, the node itself first. All that is known of a node that has left the tree is its id. */
export function whatGoesWith(nodes: BoardTreeNode[], nodeId: string, mode: BoardTreeDeleteMode) {
  const node = findTreeNode(nodes, nodeId)?.node;
  const gone = node ? positionsIn([mode === "cascade" ? node : { ...node, children: [] }]) : [];
  return {
    nodeIds: node ? gone.map((position) => position.node.nodeId) : [nodeId],
    publishedNodeIds: gone
      .filter((position) => position.node.hasPublishedContent)
      .map((position) => position.node.nodeId),
  };
}

export function getDropPosition(pointerY: number, { top, height }: Pick<DOMRect, "top" | "height">): DropPosition {
  const offset = pointerY - top;
  if (offset < height * EDGE_SHARE) return "before";
  return offset > height * (1 - EDGE_SHARE) ? "after" : "inside";
}

export interface DraggedNode {
  nodeId: string;
  /** As it was when the drag began. */
  subtreeDepth: number;
}

export function canDropTreeNode(
  nodes: BoardTreeNode[],
  dragged: DraggedNode,
  targetId: string,
  drop: DropPosition,
): boolean {
  const target = findTreeNode(nodes, targetId);
  const draggedNode = findTreeNode(nodes, dragged.nodeId)?.node;
  if (!target || targetId === dragged.nodeId) return false;
  if (draggedNode && findTreeNode([draggedNode], targetId)) return false;
  if (drop === "inside" && !target.node.canHaveChildren) return false;
  const newDepth = target.depth + (drop === "inside" ? 1 : 0);
  return newDepth + dragged.subtreeDepth <= BOARD_TREE_MAX_DEPTH;
}

/** The index counts the children as they stand, the dragged node included. */
export function getDropTarget(nodes: BoardTreeNode[], targetId: string, drop: DropPosition) {
  const target = findTreeNode(nodes, targetId);
  if (!target) return null;
  const { node, parentId, indexInParent } = target;
  if (drop === "inside") return { targetParentNodeId: node.nodeId, targetIndex: node.children.length };
  return { targetParentNodeId: parentId, targetIndex: indexInParent + (drop === "after" ? 1 : 0) };
}

/** All nodes in display order. */
export function positionsIn(nodes: BoardTreeNode[], depth = 0, parentId: string | null = null): TreePosition[] {
  return nodes.flatMap((node, indexInParent) => [
    { node, depth, parentId, indexInParent },
    ...positionsIn(node.children, depth + 1, node.nodeId),
  ]);
}
