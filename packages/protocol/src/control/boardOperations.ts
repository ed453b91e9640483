/*
 * Declares the parameters, answers and error codes for boards, the tree they sit in, their
 * templates and their installation. Small shared pieces, such as the node id and the lists of
 * errors, are reused across the groups. Parameters are strict, so a misspelled key fails, while
 * the answers built here drop keys they don't list. Rules that span fields cover publishing and
 * batch installs.
 */
import { BatchInstallItem, BatchInstallStatus, BoardTemplate } from "../boards/boardTemplates.ts";
import {
  BoardTreeDeleteMode,
  BoardTreeNode,
  BoardTreeNodeRef,
  BoardTreeSnapshot,
  RecentBoardTreeNode,
} from "../boards/boardTree.ts";
import {
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  openRecord,
  positiveInteger,
  type ReportIssue,
  repeatedIndexes,
  strictRecord,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { noParams, operation } from "./operation.ts";

/**
 * Serves as it stands where an id is enough, and is extended for renaming, moving and deleting.
 */
const node = strictRecord({ nodeId: nonBlankText });
const name = nonBlankText;
/** Null is the top level. */
const parentNodeId = nonBlankText.nullable();

/**
 * Kept without its rule so that publishing can extend it below. Two parent names plus the board's
 * own make three, the limit that `path` has in list.
 */
const publication = strictRecord({
  mode: z.enum(["create", "update"]),
  nodeId: nonBlankText.optional(),
  targetNodeId: nonBlankText.optional(),
  name: name.optional(),
  parentPathSegments: z.array(name).max(2).optional(),
  markdown: nonEmptyText,
});
export type BoardPublication = z.infer<typeof publication>;

/**
 * What must be given depends on `mode`. A create with just a `targetNodeId` passes, one with
 * neither that nor a name is reported at `name`, and an update without `nodeId` at `nodeId`.
 */
function namesItsNode(board: BoardPublication, report: ReportIssue): void {
  if (board.mode === "create" && !board.name && !board.targetNodeId)
    report(["name"], "name or targetNodeId is required when mode=create");
  if (board.mode === "update" && !board.nodeId) report(["nodeId"], "nodeId is required when mode=update");
}

export const BoardPublication = withRules(publication, namesItsNode);
/**
 * The session is added first and the rule after it, so the rule looks at the extended record.
 */
const publishParams = withRules(publication.extend({ sessionId: nonBlankText }), namesItsNode);

/** The web console is out of reach, or says no. */
const consoleErrors = ["INVALID_STATE", "NOT_ALLOWED"] as const;

export const boardOperations = {
  list: operation(
    strictRecord({ path: z.array(name).max(3), name, fuzzyQuery: nonBlankText }).partial(),
    z.array(BoardTreeNode),
  ),
  read: operation(node, openRecord({ node: BoardTreeNode, markdown: z.string() }), "NOT_FOUND"),
  publish: operation(publishParams, BoardTreeNode, "NOT_FOUND", "BOARD_LIMIT_EXCEEDED", ...consoleErrors),
  validateSql: operation(
    strictRecord({ sql: nonBlankText }),
    openRecord({ valid: z.boolean(), message: z.string().optional() }),
  ),
};

/**
 * Creating, renaming, moving and deleting answer with a whole tree snapshot, while opening a node
 * or getting its detail answers with that node. A move must name its parent, with null for the top
 * level, and an index from 0.
 */
export const boardTreeOperations = {
  getSnapshot: operation(noParams, BoardTreeSnapshot),
  getRecentOpenNodes: operation(
    strictRecord({ limit: positiveInteger.max(20).optional() }),
    openRecord({ items: z.array(RecentBoardTreeNode) }),
  ),
  getNodeDetail: operation(node, BoardTreeNode, "NOT_FOUND"),
  searchNodes: operation(
    strictRecord({ query: nonBlankText, limit: positiveInteger.max(50).optional() }),
    openRecord({ items: z.array(BoardTreeNodeRef), total: z.number() }),
  ),
  openNode: operation(node, BoardTreeNode, "NOT_FOUND"),
  createNode: operation(strictRecord({ parentNodeId, name }), BoardTreeSnapshot, "NOT_FOUND", "INVALID_STATE"),
  renameNode: operation(node.extend({ name }), BoardTreeSnapshot, "NOT_FOUND"),
  moveNode: operation(
    node.extend({ targetParentNodeId: parentNodeId, targetIndex: nonNegativeInteger }),
    BoardTreeSnapshot,
    "NOT_FOUND",
    "INVALID_STATE",
  ),
  deleteNode: operation(node.extend({ mode: BoardTreeDeleteMode.optional() }), BoardTreeSnapshot, "NOT_FOUND"),
};

/**
 * The query is trimmed before its length is measured, so outer spaces don't count towards the 100.
 * A blank one becomes empty and passes.
 */
export const boardTemplateOperations = {
  list: operation(
    strictRecord({ query: z.string().trim().max(100).optional() }),
    openRecord({ items: z.array(BoardTemplate) }),
  ),
};

/**
 * `as const` keeps the codes as literal types when they are spread into an operation.
 */
const installErrors = [
  "BOARD_INSTALL_INVALID_REQUEST",
  "BOARD_INSTALL_IN_PROGRESS",
  "BOARD_LIMIT_EXCEEDED",
  "BOARD_INSTALL_CANCELLED",
  "BOARD_INSTALL_CLEANUP_FAILED",
] as const;

export const boardInstallOperations = {
  getSourceInfo: operation(
    strictRecord({ fileName: nonBlankText, sourceOwnerUserId: nonBlankText }),
    openRecord({ fileName: z.string(), name: z.string() }),
    "NOT_FOUND",
    "BOARD_INSTALL_INVALID_REQUEST",
    ...consoleErrors,
  ),
  installDashboard: operation(
    strictRecord({ fileName: nonBlankText, name, parentNodeId, sourceOwnerUserId: nonBlankText.optional() }),
    BoardTreeNode.pick({ nodeId: true, url: true, name: true }),
    "NOT_FOUND",
    ...installErrors,
    ...consoleErrors,
  ),
  startBatchInstall: operation(
    withRules(strictRecord({ items: z.array(BatchInstallItem).min(1).max(50) }), ({ items }, report) => {
      // For the codes a, b, a the repeated index is 2, so the issue lands on items.2.templateCode
      // and the first a stays unreported.
      for (const index of repeatedIndexes(items, (item) => item.templateCode)) {
        report(["items", index, "templateCode"], "templateCode values must be unique");
      }
    }),
    BatchInstallStatus.pick({ jobId: true, total: true }),
    ...installErrors,
  ),
  getBatchInstallStatus: operation(strictRecord({ jobId: nonBlankText }), BatchInstallStatus, "NOT_FOUND"),
};
