import type { BoardTreeDeleteMode } from "@korvane/protocol";
import { groupBy } from "es-toolkit";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { boardRefusal } from "./boardRefusal.ts";

const LEVELS = 4;

/** The source of a text that this agent has written. No template has this code. */
export const OWN_TEXT = "agent";

/** What makes a node a board rather than a mere group. */
export interface BoardContent {
  fileName: string;
  /** The code of the template that it was made from, or `OWN_TEXT`. Null: somebody else wrote it. */
  source: string | null;
  /** The publish address that has taken the file. */
  publishedTo: string | null;
}

export interface TreeNode {
  id: string;
  parentId: string | null;
  name: string;
  content: BoardContent | null;
  /** The names of its ancestors, from the top. */
  path: string[];
  children: TreeNode[];
}

interface NodeRow extends Omit<BoardContent, "fileName">, Pick<TreeNode, "id" | "parentId" | "name"> {
  fileName: string | null;
}

/** The company's groups and boards. Any node above the last level takes children, a board too. */
export class BoardTree {
  constructor(
    private readonly store: CompanyStore,
    private readonly newId: () => string,
  ) {}

  topLevel(): TreeNode[] {
    const rows = this.store.sql.all<NodeRow>(
      `SELECT id, parent_id AS parentId, name, file_name AS fileName, template_code AS source,
       published_to AS publishedTo FROM board_node ORDER BY position`,
    );
    const rowsByParent = groupBy(rows, ({ parentId }) => parentId ?? "");
    const nodesUnder = (parentId: string, path: string[]): TreeNode[] =>
      (rowsByParent[parentId] ?? []).map(({ fileName, source, publishedTo, ...node }) => ({
        ...node,
        content: fileName === null ? null : { fileName, source, publishedTo },
        path,
        children: nodesUnder(node.id, [...path, node.name]),
      }));
    return nodesUnder("", []);
  }

  all(): TreeNode[] {
    return withDescendants(this.topLevel());
  }

  find(id: string): TreeNode | undefined {
    return this.all().find((node) => node.id === id);
  }

  require(id: string): TreeNode {
    const node = this.find(id);
    if (node) return node;
    throw boardRefusal(this.store, "NOT_FOUND", "boards.nodeGone");
  }

  childrenOf(parentId: string | null): TreeNode[] {
    return parentId === null ? this.topLevel() : this.require(parentId).children;
  }

  /** Refuses unless so many levels fit under the parent. */
  requireRoom(parentId: string | null, levels = 1): void {
    const levelsAbove = parentId === null ? 0 : this.require(parentId).path.length + 1;
    if (levelsAbove + levels <= LEVELS) return;
    throw boardRefusal(this.store, "INVALID_STATE", "boards.nestedTooDeep", { levels: LEVELS });
  }

  /** Goes last among its siblings. Returns its id. */
  add(parentId: string | null, name: string): string {
    this.requireRoom(parentId);
    const id = this.newId();
    this.store.sql.run(
      `INSERT INTO board_node (id, parent_id, name, position)
       SELECT ?, ?, ?, coalesce(max(position) + 1, 0) FROM board_node WHERE parent_id IS ?`,
      ...[id, parentId, name, parentId],
    );
    return id;
  }

  /** The node that these names lead to from the parent. Those that are missing become groups. */
  ensurePath(parentId: string | null, names: string[]): string | null {
    return names.reduce(
      (id, name) => this.childrenOf(id).find((child) => child.name === name)?.id ?? this.add(id, name),
      parentId,
    );
  }

  rename(id: string, name: string): void {
    this.store.sql.run("UPDATE board_node SET name = ? WHERE id = ?", name, this.require(id).id);
  }

  setContent(id: string, { fileName, source, publishedTo }: BoardContent): void {
    const statement = "UPDATE board_node SET file_name = ?, template_code = ?, published_to = ? WHERE id = ?";
    this.store.sql.run(statement, fileName, source, publishedTo, id);
  }

  /** The index counts the children as they stand before the move, the node itself included. */
  move(id: string, parentId: string | null, index: number): void {
    const node = this.require(id);
    const moved = withDescendants([node]);
    if (moved.some((inner) => inner.id === parentId)) {
      throw boardRefusal(this.store, "INVALID_STATE", "boards.groupIntoItself");
    }
    this.requireRoom(parentId, Math.max(...moved.map(({ path }) => path.length)) - node.path.length + 1);
    const siblings = this.childrenOf(parentId);
    const others = (nodes: TreeNode[]) => nodes.filter((sibling) => sibling.id !== id);
    this.#arrange(parentId, [...others(siblings.slice(0, index)), node, ...others(siblings.slice(index))]);
  }

  /** Returns the nodes that are gone. */
  remove(id: string, mode: BoardTreeDeleteMode): TreeNode[] {
    const node = this.require(id);
    const [removed, heirs] = mode === "cascade" ? [withDescendants([node]), []] : [[node], node.children];
    const siblings = this.childrenOf(node.parentId).flatMap((sibling) => (sibling.id === id ? heirs : sibling));
    this.store.sql.atomically(() => {
      for (const gone of removed) this.store.sql.run("DELETE FROM board_node WHERE id = ?", gone.id);
      this.#arrange(node.parentId, siblings);
    });
    return removed;
  }

  /** The number keeps the order when the clock doesn't. */
  noteOpened(id: string, time: number): void {
    this.store.sql.run(
      `UPDATE board_node SET opened_at = ?, open_number = (SELECT coalesce(max(open_number), 0) + 1 FROM board_node)
       WHERE id = ?`,
      ...[time, id],
    );
  }

  lastOpened(limit: number): { node: TreeNode; openTime: number }[] {
    const nodes = this.all();
    const openings = this.store.sql.all<{ id: string; openTime: number }>(
      "SELECT id, opened_at AS openTime FROM board_node WHERE opened_at IS NOT NULL ORDER BY open_number DESC LIMIT ?",
      limit,
    );
    return openings.flatMap(({ id, openTime }) =>
      nodes.filter((node) => node.id === id).map((node) => ({ node, openTime })),
    );
  }

  #arrange(parentId: string | null, children: TreeNode[]): void {
    this.store.sql.atomically(() => {
      for (const [position, { id }] of children.entries()) {
        this.store.sql.run("UPDATE board_node SET parent_id = ?, position = ? WHERE id = ?", parentId, position, id);
      }
    });
  }
}

export const takesChildren = ({ path }: TreeNode) => path.length + 1 < LEVELS;

/** In display order. */
export function withDescendants<Node extends { children: Node[] }>(nodes: Node[]): Node[] {
  return nodes.flatMap((node) => [node, ...withDescendants(node.children)]);
}
