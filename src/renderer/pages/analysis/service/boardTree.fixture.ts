import type { BoardTreeNode } from "@korvane/protocol";

/** "A(B C) D": each node's id is its name, and nodes without children are published boards. */
export function makeBoardTree(outline: string): BoardTreeNode[] {
  const root: BoardTreeNode[] = [];
  const open = [root];
  for (const [token] of outline.matchAll(/[()]|[^()\s]+/g)) {
    const siblings = open.at(-1) ?? root;
    if (token === ")") open.pop();
    else if (token === "(") open.push(siblings.at(-1)?.children ?? []);
    else siblings.push({ nodeId: token, name: token, url: "", children: [], ...kindAt(open.length) });
  }
  const markBoards = (nodes: BoardTreeNode[]) => {
    for (const node of nodes) {
      if (node.children.length === 0) Object.assign(node, { url: `/bi/a1/${node.name}.md`, hasPublishedContent: true });
      markBoards(node.children);
    }
  };
  markBoards(root);
  return root;
}

/** The fourth level takes no children. */
const kindAt = (level: number) => ({ canHaveChildren: level < 4, hasPublishedContent: false });
