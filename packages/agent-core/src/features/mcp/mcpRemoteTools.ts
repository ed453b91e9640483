import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { CallToolResult, ContentBlock } from "@modelcontextprotocol/sdk/types.js";
import { isEqual } from "es-toolkit";
import { toBeAllowed } from "../../conversation/tools/leave.ts";
import { pieceOf } from "../../conversation/tools/pieceOf.ts";
import { operationOn, type ToolScope, type WorkResult } from "../../conversation/tools/Tool.ts";
import { failedOutput, NOTES } from "../../conversation/tools/ToolOutput.ts";
import { parsed } from "../../ground/model/gateway/parsed.ts";
import { quotable, startOf } from "../../ground/model/messageText.ts";
import type { Wording } from "../../ground/model/wording.ts";
import { isAllowedHere } from "./allowedCommand.ts";
import type { RemoteTool } from "./catalogTools.ts";
import type { McpConnections } from "./connection/McpConnections.ts";
import { fitsIn } from "./fitsIn.ts";
import { explain, explained, McpFailure, UnansweredCall } from "./McpFailure.ts";
import { type McpServer, type McpTool, remoteNameOf } from "./McpServerTable.ts";
import { placeOf } from "./setup/setupApproval.ts";

const KEPT_CHARACTERS = 50_000;
/** A server's own word for a type must not choose an ending that runs when the file is opened. */
const ENDINGS = new Map(
  Object.entries({
    "image/png": "png",
    "image/jpeg": "jpg",
    "image/gif": "gif",
    "image/webp": "webp",
    "audio/mpeg": "mp3",
    "audio/wav": "wav",
    "application/pdf": "pdf",
    "text/csv": "csv",
  }),
);

/** They need approval: whether a tool only reads is the server's own claim. */
export function mcpRemoteTools(server: McpServer, connections: McpConnections): RemoteTool[] {
  return (server.catalog?.tools ?? []).map((tool) => ({
    name: remoteNameOf(server, tool),
    // Two shops' servers may have the same tools, and their keys hold only plain letters.
    description: `“${quotable(startOf(server.name, 80))}”: ${tool.description}`,
    parameters: tool.inputSchema,
    isHidden: !server.enabled,
    prepare(given, scope) {
      const { say, signal } = scope.run;
      if (!server.enabled) throw new Error(explain({ code: "MCP_SERVER_DISABLED" }, say));
      const args: Record<string, unknown> = Object(given);
      return {
        operation: operationOf(server, tool, args, scope),
        async work() {
          try {
            connections.allow(server.id);
            const result = await connections.call(server.id, tool, args, signal);
            return await outputOf(result, connections.folderOf(server), scope);
          } catch (error) {
            if (error instanceof McpFailure) throw explained(error, say);
            const cause = error instanceof UnansweredCall ? unansweredText(error, say) : error;
            return { ...failedOutput(cause), note: NOTES.failed };
          }
        },
      };
    },
  }));
}

function unansweredText({ problem: { code, detail } }: UnansweredCall, say: Wording): string {
  return `${say("mcp.noAnswer")} (${detail ?? say(`mcpFailures.${code}`)})`;
}

/** What a yes covers: this tool, with the access that the server has now. Another shop has another one. */
const placeOfTool = ({ id, accessId = id }: McpServer, tool: McpTool) => `use ${tool.name} of ${accessId}`;

function operationOf(server: McpServer, tool: McpTool, args: Record<string, unknown>, scope: ToolScope) {
  const { run } = scope;
  const { say } = run;
  const title = quotable(startOf(tool.title ?? tool.name, 80));
  const asked = say("mcp.useTool", { server: server.name, title });
  const shown = operationOn(asked, server.name, [
    ["tool", say("labels.tool"), tool.name],
    ...Object.entries(args).map(([name, value]): [string, string, string] => [
      `argument:${name}`,
      name.trim() || "-",
      typeof value === "string" ? value : JSON.stringify(value),
    ]),
    // With another one behind the server's name, a yes would be for something else.
    placeOf(server.transport, say),
  ]);
  if (!isAllowedHere(server, run.services.secrets)) return toBeAllowed("letRunByItself", run, shown);
  return toBeAllowed("useService", run, shown, [{ label: say("mcp.allowTool"), where: placeOfTool(server, tool) }]);
}

/** Some tell only the path of their answer, as seen from the folder that they run in. The session has another one. */
async function outputOf(
  { content, structuredContent, isError }: CallToolResult,
  folder: string | undefined,
  scope: ToolScope,
): Promise<WorkResult> {
  const wholeText = content.flatMap(textsOf).join("\n");
  const text = pieceOf(wholeText, { length: KEPT_CHARACTERS }, () => "Ask the tool for less at once.");
  const fits = fitsIn(KEPT_CHARACTERS, structuredContent);
  const files = await saveFiles(content, scope);
  return {
    ok: !isError,
    data: {
      ...answerOf(text, fits ? structuredContent : undefined),
      ...(files.length > 0 && { files }),
      ...(folder && { folder }),
    },
    files,
    ...((text !== wholeText || !fits) && { truncated: true }),
    ...(isError && { errorText: startOf(text, 500) || scope.run.say("mcp.toolFailed"), note: NOTES.failed }),
  };
}

/** Most servers answer with a record and, for programs that know none, with the same as a text. One of them is enough. */
function answerOf(text: string, record: Record<string, unknown> | undefined) {
  if (!record) return { text };
  const values = Object.values(record);
  const said = parsed(text);
  // What isn't a record itself is wrapped in one, as its only value.
  const answers = values.length === 1 ? [record, values[0]] : [record];
  if (!answers.some((answer) => answer === text || isEqual(answer, said))) return { text, structuredContent: record };
  // A long order number is right only in the text.
  const written = JSON.stringify(record);
  const isRounded = text.match(/\d{16,}/g)?.some((number) => !written.includes(number));
  return isRounded ? { text } : { structuredContent: record };
}

function textsOf(block: ContentBlock): string[] {
  if (block.type === "text") return [block.text];
  if (block.type === "resource_link") return [`${block.name}: ${block.uri}`];
  return block.type === "resource" && "text" in block.resource ? [block.resource.text] : [];
}

/** Pictures and other bytes become files of the session, instead of filling its transcript. */
async function saveFiles(content: ContentBlock[], { outputFolder, toolCallId }: ToolScope): Promise<string[]> {
  const blobs = content.flatMap((block): { blob: string; mimeType?: string }[] => {
    if (block.type === "image" || block.type === "audio") return [{ blob: block.data, mimeType: block.mimeType }];
    return block.type === "resource" && "blob" in block.resource ? [block.resource] : [];
  });
  if (blobs.length > 0) await mkdir(outputFolder, { recursive: true });
  return Promise.all(
    blobs.map(async ({ blob, mimeType = "" }, index) => {
      const path = join(outputFolder, `mcp-${toolCallId.slice(-8)}-${index + 1}.${ENDINGS.get(mimeType) ?? "bin"}`);
      await writeFile(path, blob, "base64");
      return path;
    }),
  );
}
