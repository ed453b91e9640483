/*
 * Keeps open board tabs in step with the tree, by matching the node id in a tab's payload.
 */
import type { BoardTreeSnapshot } from "@korvane/protocol";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { findTreeNode } from "./boardTree.ts";

/** The agent and other windows rename boards, too. */
export function nameBoardTabs({ tree }: BoardTreeSnapshot): void {
  const { tabs, updateTabTitle } = workspaceTabs();
  for (const tab of tabs) {
    // Tabs of other kinds have a null id, which matches no node. They keep their title, as does a
    // board that isn't in the tree.
    const name = findTreeNode(tree.nodes, boardIdOf(tab))?.node.name;
    if (name !== undefined && name !== tab.title) updateTabTitle(tab.id, name);
  }
}

export function closeBoardTabs(nodeIds: string[]): void {
  const { tabs, closeTab } = workspaceTabs();
  for (const tab of tabs) if (nodeIds.some((nodeId) => nodeId === boardIdOf(tab))) closeTab(tab.id);
}

/** The node of a board's tab. */
function boardIdOf({ kind, payload }: { kind: string; payload?: unknown }): string | null {
  // Object() lets a tab without a payload through to the check below.
  const { nodeId } = Object(payload);
  return kind === "analysis-board" && typeof nodeId === "string" ? nodeId : null;
}
