import { anyFields, nonBlankText, openRecord, positiveInteger, z } from "@korvane/protocol";
import { sumBy, uniqBy } from "es-toolkit";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { defineTool, type Tool, toolsFor } from "../../conversation/tools/Tool.ts";
import { startOf } from "../../ground/model/messageText.ts";

const SUMMARY_LENGTH = 200;
/** Chinese has no spaces between words. */
const WORDS = new Intl.Segmenter("zh", { granularity: "word" });

/** A tool of another service, named SERVICE:PROVIDER#TOOL. There may be thousands, so the model has to look for them. */
export interface RemoteTool extends Tool {
  /** It can't be used now. It isn't found, and a call of it says why. */
  isHidden?: boolean;
}

/** Remote ones are named with a colon. What describes them is their servers' word. */
const isOwn = (name: string) => !name.includes(":");

/** How the model finds remote tools and our own rare ones, reads what they take, and calls them. */
export function catalogTools(remoteTools: () => RemoteTool[], ownTools: Tool[]): Tool[] {
  const offered = ({ session, turn }: ToolRun) => [
    ...toolsFor(ownTools, session, turn).filter(({ isRare }) => isRare),
    ...remoteTools().filter(({ isHidden }) => !isHidden),
  ];
  return [
    defineTool({
      name: "tool_search",
      description:
        "Finds further tools, such as those of MCP servers, by words of their names and descriptions. Most are in English.",
      resultOrigin: ({ items }) =>
        Array.isArray(items) && items.every((it) => isOwn(Object(it).name)) ? "ours" : "mixed",
      args: openRecord({ query: z.string().default(""), limit: positiveInteger.max(100).default(20) }),
      prepare: ({ query, limit }, { run }) => ({
        async work() {
          const all = offered(run);
          const found = bestMatches(all, query);
          const total = found.length;
          // Else a word that isn't there would be taken for a service that isn't there.
          const shown = total > 0 ? found.slice(0, limit) : uniqBy(all, ({ name }) => name.replace(/#.*/, ""));
          const items = shown.map(({ name, description }) => ({
            name,
            description: startOf(description, SUMMARY_LENGTH),
          }));
          const note = total === 0 && { note: "No tool has these words. Here is one of each service." };
          return { ok: true, data: { items, total, ...note } };
        },
      }),
    }),
    defineTool({
      name: "tool_get",
      description:
        "Tells what tools take that tool_search has found, or these: mcp_setup (adds and changes MCP servers), " +
        "plugin_setup, board_validate_sql.",
      resultOrigin: ({ tools }) => (Object.keys(Object(tools)).every(isOwn) ? "ours" : "mixed"),
      args: openRecord({ toolNames: z.array(nonBlankText).min(1).max(20) }),
      prepare: ({ toolNames }, { run }) => ({
        async work() {
          const found = offered(run).filter(({ name }) => toolNames.includes(name));
          if (found.length === 0) throw notFound(run, toolNames.join(", "));
          const tools = Object.fromEntries(
            found.map(({ name, description, parameters }) => [name, { description, inputSchema: parameters }]),
          );
          return { ok: true, data: { tools, notFound: toolNames.filter((name) => !Object.hasOwn(tools, name)) } };
        },
      }),
    }),
    defineTool({
      name: "tool_action",
      resultOrigin: "found",
      description: "Calls such a tool, with the arguments that tool_get describes.",
      writes: true,
      args: openRecord({ toolName: nonBlankText, arguments: anyFields.default({}) }),
      prepare({ toolName, arguments: args }, scope) {
        const tool = remoteTools().find(({ name }) => name === toolName);
        if (!tool) throw notFound(scope.run, toolName);
        return tool.prepare(args, scope);
      },
    }),
  ];
}

/** A word in the name counts for more than one in the description. "Messages" finds a message. No words find everything. */
function bestMatches(tools: Tool[], query: string): Tool[] {
  const words = [...WORDS.segment(query.toLowerCase())].flatMap(({ segment, isWordLike }) =>
    isWordLike ? segment.replace(/\B(ies|s)$/, "") : [],
  );
  if (words.length === 0) return tools;
  const count = (text: string) => sumBy(words, (word) => Number(text.toLowerCase().includes(word)));
  return tools
    .map((tool) => ({ tool, score: 2 * count(tool.name) + count(tool.description) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ tool }) => tool);
}

const notFound = ({ say }: ToolRun, names: string) =>
  new Error(`MCP_TOOL_NOT_FOUND: ${say("mcp.toolUnknown", { names })}`);
