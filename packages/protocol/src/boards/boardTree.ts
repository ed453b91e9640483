import { nonEmptyText, openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const BoardTreeNode = openRecord({
  nodeId: nonEmptyText,
  name: z.string(),
  /** On the web console, relative or absolute; empty when the node has no board to show. */
  url: z.string(),
  get children() {
    return z.array(BoardTreeNode);
  },
  canHaveChildren: z.boolean(),
  hasPublishedContent: z.boolean(),
});
export type BoardTreeNode = z.infer<typeof BoardTreeNode>;

/** The whole tree; after a change also the node that was made or changed. */
export const BoardTreeSnapshot = openRecord({
  tree: openRecord({ nodes: z.array(BoardTreeNode) }),
  affectedNode: BoardTreeNode.optional(),
});
export type BoardTreeSnapshot = z.infer<typeof BoardTreeSnapshot>;

/** A hit of a search; `path` holds the names that place it in the tree. */
export const BoardTreeNodeRef = openRecord({
  nodeId: nonEmptyText,
  name: z.string(),
  url: z.string(),
  path: z.array(z.string()),
});
export type BoardTreeNodeRef = z.infer<typeof BoardTreeNodeRef>;

export const RecentBoardTreeNode = BoardTreeNodeRef.extend({ openTime: z.number() });
export type RecentBoardTreeNode = z.infer<typeof RecentBoardTreeNode>;
export const BoardTreeDeleteMode = z.enum(["cascade", "promote_children"]);
export type BoardTreeDeleteMode = z.infer<typeof BoardTreeDeleteMode>;
