/*
 * Connects the boards to the agent: tools for the model, handlers for control requests, and hooks
 * for the start, the first token and the demo. Tools and handlers work on the same `Boards`, and
 * the template and install handlers share one installer, so what one changes the others see. Most
 * handlers just pass their parameters on; those that change the tree answer with a new snapshot of
 * it.
 */
import type { BoardTreeNodeRef, BoardTreeSnapshot } from "@korvane/protocol";
import { partition } from "es-toolkit";
import type { ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import { holdsKeyword } from "../../ground/control/pageFrom.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { BoardInstaller } from "./BoardInstaller.ts";
import type { Boards } from "./Boards.ts";
import type { TreeNode } from "./BoardTree.ts";
import { boardTools } from "./boardTools.ts";
import { readSharedBoard } from "./readSharedBoard.ts";
import { type CatalogTemplate, contentOf, TEMPLATE_CATALOG } from "./templateCatalog.ts";
import { validateSql } from "./validateSql.ts";

const DEFAULT_LIST_LENGTH = 20;

export interface BoardsDemo {
  /** Offered beside the catalog's. */
  templates: CatalogTemplate[];
  seed(boards: Boards): void;
}

export function boardsFeature(services: FeatureServices, demo?: BoardsDemo, readTemplate = contentOf): Feature {
  const { now } = services.surroundings;
  const { boards } = services;
  const templates = [...TEMPLATE_CATALOG, ...(demo?.templates ?? [])];
  const installer = new BoardInstaller(services, boards, templates, readTemplate);
  return {
    tools: boardTools(boards),
    handlers: {
      board: {
        list: (filter) => boards.list(filter),
        read: ({ nodeId }) => boards.read(nodeId),
        publish: (publication) => boards.publish(publication),
        validateSql: ({ sql }) => validateSql(sql),
      },
      boardTree: treeHandlers(boards, now),
      boardTemplate: { list: ({ query }) => ({ items: installer.listTemplates(query) }) },
      boardInstall: {
        async getSourceInfo(link) {
          // The whole board is read because its name may stand in the text's heading, but the text
          // isn't sent back.
          const { name } = await readSharedBoard(services, boards, link);
          return { fileName: link.fileName, name };
        },
        installDashboard: (params) => installer.installShared(params),
        startBatchInstall: ({ items }) => installer.startBatch(items),
        getBatchInstallStatus: ({ jobId }) => installer.statusOf(jobId),
      },
    },
    seedDemo: () => demo?.seed(boards),
    start() {
      // Every stored job that isn't completed gets settled here, so this belongs before any new
      // batch: run later, it would mark the open items of a live job as failed.
      installer.jobs.settleUnfinished();
      boards.takeBackLost();
    },
    // Not awaited, so whoever reports the token doesn't wait for the uploads.
    onFirstToken: () => void boards.uploadWaiting(),
    // A yes or no as a number: several installs at once still count as 1.
    runningJobCount: () => (installer.isInstalling ? 1 : 0),
  };
}

function treeHandlers(boards: Boards, now: () => number): ResourceHandlers<"boardTree"> {
  const { tree } = boards;
  // Call it after the change, since it reads the tree as it is now. `affectedId` stays out for a
  // plain read and for a deletion, after which there is no node to detail.
  const snapshot = (affectedId?: string): BoardTreeSnapshot => ({
    tree: { nodes: tree.topLevel().map(boards.describe) },
    ...(affectedId && { affectedNode: boards.detailOf(affectedId) }),
  });
  const refTo = (node: TreeNode): BoardTreeNodeRef => {
    const { nodeId, name, url } = boards.describe(node);
    return { nodeId, name, url, path: node.path };
  };
  return {
    getSnapshot: () => snapshot(),
    getNodeDetail: ({ nodeId }) => boards.detailOf(nodeId),
    getRecentOpenNodes: ({ limit = DEFAULT_LIST_LENGTH }) => ({
      items: tree.lastOpened(limit).map(({ node, openTime }) => ({ ...refTo(node), openTime })),
    }),
    searchNodes({ query, limit = DEFAULT_LIST_LENGTH }) {
      const matches = tree.all().filter(({ name }) => holdsKeyword(query, name));
      // A name that holds the text and is no longer is that very text.
      const [exact, others] = partition(matches, ({ name }) => name.length === query.length);
      // The total is taken before the cut. If "Sales" finds "Sales EU" and "Sales" with a limit of
      // 1, the answer holds "Sales" and a total of 2.
      return { items: [...exact, ...others].slice(0, limit).map(refTo), total: matches.length };
    },
    openNode({ nodeId }) {
      const node = tree.require(nodeId);
      tree.noteOpened(nodeId, now());
      // The check of the copy goes on by itself, and the page gets its node without waiting for
      // it.
      void boards.confirmCopy(nodeId);
      return boards.describe(node);
    },
    // `tree.add` returns the new node's id, which makes that node the affected one in the
    // snapshot.
    createNode: ({ parentNodeId, name }) => snapshot(tree.add(parentNodeId, name)),
    renameNode({ nodeId, name }) {
      tree.rename(nodeId, name);
      return snapshot(nodeId);
    },
    moveNode({ nodeId, targetParentNodeId, targetIndex }) {
      tree.move(nodeId, targetParentNodeId, targetIndex);
      return snapshot(nodeId);
    },
    // Without a mode, the one that loses less.
    deleteNode({ nodeId, mode = "promote_children" }) {
      boards.remove(nodeId, mode);
      return snapshot();
    },
  };
}
