/*
 * Defines the tools with which the agent lists, reads and publishes boards and checks their SQL.
 * Publishing runs in two stages: `prepare` gathers what the user is asked about and, for an
 * update, the text that the model last saw, and `work` then writes. That text is searched for in
 * the transcript of past calls and handed to `boards.publish` as `replaced`, so an update needs an
 * earlier successful read or publish of the same board. Creating a board from a chat is also
 * tracked, with its result and duration.
 */
import { join } from "node:path";
import { replaceFile } from "@korvane/files";
import {
  BoardPublication,
  type BoardTreeNode,
  boardOperations,
  check,
  checked,
  nonBlankText,
  openRecord,
  z,
} from "@korvane/protocol";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import { pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import { defineTool, type Tool, type ToolScope, writtenAt } from "../../conversation/tools/Tool.ts";
import type { Wording } from "../../ground/model/wording.ts";
import type { Boards } from "./Boards.ts";
import { codeOf } from "./boardRefusal.ts";
import { validateSql } from "./validateSql.ts";

const REPLACED_OTHER =
  "The board's page showed another text than the one here, perhaps from the user's other computer. Yours has replaced " +
  "it. Tell the user, and that it is kept in";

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

/**
 * The least that a past call must hold to show which board the model saw, and with what text.
 */
const SeenBoard = openRecord({ node: openRecord({ nodeId: z.string() }), markdown: z.string() });

export const boardTools = (boards: Boards): Tool[] => [
  defineTool({
    name: "board_list",
    // It holds only names, and the user saw those as they put the boards there.
    resultOrigin: "ours",
    description:
      "Lists the analysis boards and their groups: all, those under a path of group names, or those that match a name.",
    args: boardOperations.list.params,
    prepare: (filter) => ({ work: async () => ({ ok: true, data: { nodes: boards.list(filter).map(told) } }) }),
  }),
  defineTool({
    name: "board_read",
    // Decided for each result: anything but an explicit `true` counts as mixed, a missing flag
    // included.
    resultOrigin: ({ isOurs }) => (isOurs === true ? "ours" : "mixed"),
    description: "Reads a board's Markdown. `name` only tells the user which board is being read.",
    args: boardOperations.read.params.extend({ name: nonBlankText.optional() }),
    prepare: ({ nodeId }) => ({
      async work() {
        const { node, ...text } = boards.read(nodeId);
        return { ok: true, data: { node: told(node), ...text } };
      },
    }),
  }),
  defineTool({
    name: "board_publish",
    resultOrigin: "ours",
    description:
      'Publishes a board written in Markdown. Mode "create" with `name` adds it under `targetNodeId` (else at the top) ' +
      'and the groups of `parentPathSegments`; without `name` the empty node `targetNodeId` becomes the board. Mode "update" ' +
      "replaces the whole text of `nodeId`, so read that board first.",
    writes: true,
    args: BoardPublication,
    prepare(publication, scope) {
      // Looked up during preparation, so that an update of a board the model hasn't seen throws
      // before `work` can write anything. A create has no old text to look for.
      const replaced = publication.mode === "update" ? textSeenOf(publication.nodeId, scope) : undefined;
      const { say } = scope.run;
      const details = detailsOf(publication, boards, say);
      // An update may come without a name. `detailsOf` has then put the node's present name under
      // this same translated label, so both must use the same key.
      const name = publication.name ?? details[say("boards.board")] ?? say("boards.board");
      return {
        operation: lastingChange("board", scope.run, say("boards.publish"), name, details),
        async work() {
          const { mode, nodeId = "" } = publication;
          // The other copy is fetched and kept as a file before the publish, which replaces it on
          // the page. If either step fails, nothing has been published yet.
          const other = mode === "update" && (await boards.otherCopyOf(nodeId, scope.run.signal));
          // The end of the call's id tells the files of different calls apart: an id ending in
          // `0123abcd` gives `board-0123abcd.md`.
          const path = join(scope.outputFolder, `board-${scope.toolCallId.slice(-8)}.md`);
          if (other) await replaceFile(path, other);
          const node = told(await publishFromChat(boards, publication, scope, replaced));
          return { ok: true, data: { node }, ...(other && { files: [path], note: `${REPLACED_OTHER} ${path}` }) };
        },
      };
    },
  }),
  defineTool({
    name: "board_validate_sql",
    isRare: true,
    resultOrigin: "ours",
    description: "Checks that a query for a board is one well-formed SELECT. It doesn't run it.",
    args: boardOperations.validateSql.params,
    prepare: ({ sql }) => ({ work: async () => ({ ok: true, data: validateSql(sql) }) }),
  }),
];

/** For the person who is asked: names in the place of ids. */
function detailsOf(publication: BoardPublication, boards: Boards, say: Wording): Partial<Record<string, string>> {
  const { mode, nodeId, targetNodeId, name, parentPathSegments: groups = [], markdown: content } = publication;
  // In a create the id names the parent, or the empty node to be filled; in an update it names the
  // board itself.
  const id = mode === "create" ? targetNodeId : nodeId;
  // What has been deleted, perhaps during the question, is no place to ask about.
  const node = id === undefined ? undefined : boards.tree.require(id);
  // An update and a create without a name both write into a node that exists, so its name is shown
  // as the board's.
  if (mode === "update" || !name) return { [say("boards.board")]: node?.name, name, content };
  // The groups follow the target: `Weekly` under `Sales`, with the group `EU`, reads "Sales /
  // Weekly / EU". With neither a target nor groups the joined text is empty, and the folder is
  // left undefined.
  const place = [...(node ? [...node.path, node.name] : []), ...groups];
  return { name, [say("labels.folder")]: place.join(" / ") || undefined, content };
}

/** What the model last read there or wrote itself. An update replaces all of it, and nothing else. */
function textSeenOf(nodeId: string | undefined, scope: ToolScope): string {
  const seen = pastCallsIn(scope.run.transcript.messages).flatMap(({ toolName, ok, endedAt, input, data }) => {
    // A read counts if it had ended by the time the model wrote this call, since a later result
    // can't have shaped the update. A publish needs no such test: its text is the model's own.
    const isRead = toolName === "board_read" && endedAt <= writtenAt(scope);
    if (!ok || !(isRead || toolName === "board_publish")) return [];
    // Merging input and result lets one schema fit both tools. A read has the node and the
    // Markdown in its data; a publish has the Markdown in its input and the node in its data.
    const board = check(SeenBoard, { ...Object(input), ...data });
    return board.ok && board.value.node.nodeId === nodeId ? board.value.markdown : [];
  });
  // The latest call wins: after a read and then an update, the text of that update is the one
  // seen.
  const last = seen.at(-1);
  if (last === undefined) throw new Error("Read the board before you update it: its old text is not kept");
  return last;
}

async function publishFromChat(
  boards: Boards,
  publication: BoardPublication,
  scope: ToolScope,
  replaced?: string,
): Promise<BoardTreeNode> {
  const { services, signal, turn } = scope.run;
  if (publication.mode === "update") return boards.publish(publication, { signal, replaced });
  const startedAt = services.surroundings.now();
  // A function, so that the latency is taken when the outcome is known. A start at 1000 and an end
  // at 1450 give 450; a clock set back to 900 gives 0, not -100.
  const trackedFields = () => ({
    session_id: turn.sessionId,
    task_id: turn.id,
    dashboard_type: "create" as const,
    create_method: "chat" as const,
    creation_request_id: scope.toolCallId,
    creation_latency_ms: Math.max(0, services.surroundings.now() - startedAt),
  });
  try {
    const node = await boards.publish(publication, { signal });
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
