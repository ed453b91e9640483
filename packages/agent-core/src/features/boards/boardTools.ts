import {
  BoardPublication,
  type BoardTreeNode,
  boardOperations,
  checked,
  nonBlankText,
  openRecord,
  z,
} from "@korvane/protocol";
import { changeAfterOutsideText, defineTool, type Tool, type ToolScope } from "../../conversation/tools/Tool.ts";
import type { Boards } from "./Boards.ts";
import { codeOf } from "./boardRefusal.ts";
import { validateSql } from "./validateSql.ts";

/** A node without its address, which opens nothing from a chat. */
export const ToldBoard = openRecord({
  nodeId: z.string(),
  name: z.string(),
  canHaveChildren: z.boolean(),
  hasPublishedContent: z.boolean(),
  get children() {
    return z.array(ToldBoard);
  },
});
export type ToldBoard = z.infer<typeof ToldBoard>;

const told = (node: BoardTreeNode) => checked(ToldBoard, node);

export const boardTools = (boards: Boards): Tool[] => [
  defineTool({
    name: "board_list",
    // It holds only names, and the user saw those as they put the boards there.
    speaksForUs: true,
    description:
      "Lists the analysis boards and their groups: all, those under a path of group names, or those that match a name.",
    args: boardOperations.list.params,
    prepare: (filter) => ({ work: async () => ({ ok: true, data: { nodes: boards.list(filter).map(told) } }) }),
  }),
  defineTool({
    name: "board_read",
    description: "Reads a board's Markdown. `name` only tells the user which board is being read.",
    args: boardOperations.read.params.extend({ name: nonBlankText.optional() }),
    prepare: ({ nodeId }) => ({
      async work() {
        const { node, markdown } = boards.read(nodeId);
        return { ok: true, data: { node: told(node), markdown } };
      },
    }),
  }),
  defineTool({
    name: "board_publish",
    speaksForUs: true,
    description:
      'Publishes a board written in Markdown. Mode "create" with `name` adds it under `targetNodeId` (else at the top) ' +
      'and the groups of `parentPathSegments`; without `name` the empty node `targetNodeId` becomes the board. Mode "update" ' +
      "replaces the whole text of `nodeId`.",
    writes: true,
    args: BoardPublication,
    prepare: (publication, scope) => ({
      operation: changeAfterOutsideText(
        scope,
        scope.run.say("boards.publish"),
        publication.name ?? scope.run.say("boards.board"),
        publication,
      ),
      work: async () => ({ ok: true, data: { node: told(await publishFromChat(boards, publication, scope)) } }),
    }),
  }),
  defineTool({
    name: "board_validate_sql",
    isRare: true,
    speaksForUs: true,
    description: "Checks that a query for a board is one well-formed SELECT. It doesn't run it.",
    args: boardOperations.validateSql.params,
    prepare: ({ sql }) => ({ work: async () => ({ ok: true, data: validateSql(sql) }) }),
  }),
];

async function publishFromChat(
  boards: Boards,
  publication: BoardPublication,
  scope: ToolScope,
): Promise<BoardTreeNode> {
  const { services, signal, turn } = scope.run;
  if (publication.mode === "update") return boards.publish(publication, signal);
  const startedAt = services.surroundings.now();
  const trackedFields = () => ({
    session_id: turn.sessionId,
    task_id: turn.id,
    dashboard_type: "create" as const,
    create_method: "chat" as const,
    creation_request_id: scope.toolCallId,
    creation_latency_ms: Math.max(0, services.surroundings.now() - startedAt),
  });
  try {
    const node = await boards.publish(publication, signal);
    services.main.track("dashboard_created_from_chat", {
      ...trackedFields(),
      result: "success",
      dashboard_id: node.nodeId,
    });
    return node;
  } catch (error) {
    // A stop is no failure.
    if (!signal.aborted) {
      services.main.track("dashboard_created_from_chat", {
        ...trackedFields(),
        result: "failure",
        error_code: codeOf(error),
      });
    }
    throw error;
  }
}
