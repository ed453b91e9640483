/*
 * Checks the rules for dragging and deleting in the board tree, and how error codes are cut from
 * messages, with plain data and no rendering.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import { expect, test } from "vitest";
import { makeBoardTree } from "./boardTree.fixture.ts";
import { canDropTreeNode, getDropPosition, getDropTarget, getSubtreeDepth, whatGoesWith } from "./boardTree.ts";
import { stripErrorCodePrefix } from "./stripErrorCodePrefix.ts";

/**
 * A, B, C and D stand at depths 0 to 3, so D is on the deepest level allowed.
 */
const nodes = makeBoardTree("A(B(C(D))) E(F) G");
const E = nodes[1] as BoardTreeNode;

// The edges are 30% of the height. For 28 px they end at 8.4 and begin again at 19.6; exactly 30
// or 70 of 100 still counts as inside.
test.each([
  [28, 8, "before"],
  [28, 20, "after"],
  [28, 14, "inside"],
  [100, 30, "inside"],
  [100, 70, "inside"],
])("in a row of %i px, %i px from its top is %s", (height, offset, position) => {
  expect(getDropPosition(500 + offset, { top: 500, height })).toBe(position);
});

test.each([
  ["E", "B", "inside", { targetParentNodeId: "B", targetIndex: 1 }],
  ["E", "C", "inside", null],
  ["E", "C", "before", { targetParentNodeId: "B", targetIndex: 0 }],
  ["E", "D", "before", null],
  ["G", "D", "after", { targetParentNodeId: "C", targetIndex: 1 }],
  ["G", "D", "inside", null],
  ["G", "A", "before", { targetParentNodeId: null, targetIndex: 0 }],
  ["A", "A", "after", null],
  ["A", "C", "before", null],
  ["A", "gone", "before", null],
] as const)("%s dropped on %s (%s) goes to %j", (nodeId, targetId, position, target) => {
  // E brings one level with it. Inside B it lands at depth 2 and F at 3, which fits; inside C, F
  // would be at 4.
  const dragged = { nodeId, subtreeDepth: { A: 3, E: getSubtreeDepth(E), G: 0 }[nodeId] };
  const isAllowed = canDropTreeNode(nodes, dragged, targetId, position);
  expect(isAllowed && getDropTarget(nodes, targetId, position)).toEqual(target ?? false);
});

test("a deletion takes the children along or leaves them, and counts the published boards among them", () => {
  expect(whatGoesWith(nodes, "E", "cascade")).toEqual({ nodeIds: ["E", "F"], publishedNodeIds: ["F"] });
  expect(whatGoesWith(nodes, "E", "promote_children")).toEqual({ nodeIds: ["E"], publishedNodeIds: [] });
  expect(whatGoesWith(nodes, "gone", "cascade")).toEqual({ nodeIds: ["gone"], publishedNodeIds: [] });
});

// Several codes in a row are all removed, but a message that is nothing except a code stays whole.
test.each([
  ["BOARD_LIMIT_EXCEEDED: You can keep 200 boards", "You can keep 200 boards"],
  ["INVALID_STATE: NOT_FOUND2: Gone: for good", "Gone: for good"],
  ["Not reached: try again", "Not reached: try again"],
  ["NOT_FOUND:", "NOT_FOUND:"],
])("%s reads %s", (message, shown) => {
  expect(stripErrorCodePrefix(message)).toBe(shown);
});
