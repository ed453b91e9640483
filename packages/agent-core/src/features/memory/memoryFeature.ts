import { nonBlankText, openRecord, withRules } from "@korvane/protocol";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { type Memories, MemoryType } from "./Memories.ts";

/** With the number of memories that a turn recalls, this bounds what they add to the model's input. */
export const LONGEST_MEMORY = 500;

export type SeedMemories = (memories: Memories) => void;

/** What the agent knows of the user: the memories that it saves, and the wishes that the user writes down. */
export function memoryFeature(services: FeatureServices, seed?: SeedMemories): Feature {
  const { memories, store } = services;
  return {
    tools: [memorySaveTool(services)],
    handlers: {
      memory: {
        list: (params) => memories.list(params),
        get: ({ id }) => memories.require(id),
        update: ({ id, status }) => memories.setStatus(id, status),
        delete({ id }) {
          memories.delete(id);
          return { id };
        },
        getFlags: () => store.preferences.read(),
        setFlags: (flags) => store.preferences.change(flags),
      },
      personalization: {
        get: ({ field }) => ({ value: store.preferences.read()[field] }),
        update: ({ field, value }) => ({ field, value: store.preferences.change({ [field]: value })[field] }),
      },
    },
    seedDemo: () => seed?.(memories),
  };
}

function memorySaveTool({ memories, store }: FeatureServices): Tool {
  return defineTool({
    name: "memory_save",
    resultOrigin: "ours",
    description:
      "Saves one lasting thing about the user or their stores for later sessions, or forgets one. Never save passwords or keys.",
    writes: true,
    needsMainSession: true,
    isSwitchedOff: () => !store.preferences.read().extractEnabled,
    args: MemoryArguments,
    prepare({ content = "", type = "fact", replaces }, scope) {
      const before = replaces ? memories.require(replaces).content : undefined;
      const { say } = scope.run;
      const details = content ? { content, type: say(`memory.${type}`), replaces: before } : { content: before };
      return {
        operation: lastingChange("memory", scope.run, say(content ? "memory.save" : "memory.forget"), "", details),
        async work() {
          if (!content && replaces) memories.setStatus(replaces, "deleted");
          if (!content) return { ok: true, data: { forgotten: before }, shownAs: "key-value" };
          const { agentId, id: sessionId } = scope.run.session;
          const { id } = memories.save({ content, type, replaces, agentId, sessionId });
          return { ok: true, data: { id, content, type }, shownAs: "key-value" };
        },
      };
    },
  });
}

const MemoryArguments = withRules(
  openRecord({
    content: nonBlankText
      .max(LONGEST_MEMORY)
      .optional()
      .describe("One statement that is understood without this session."),
    type: MemoryType.optional().describe(
      'A "preference" is a rule, a limit or how the user wants you to work: you always get it. A "fact" comes with requests that touch it.',
    ),
    replaces: nonBlankText
      .optional()
      .describe("The id of a remembered thing that no longer holds. Without `content` it is only forgotten."),
  }),
  ({ content, type, replaces }, report) => {
    if (content && !type) report(["type"], "needed with content");
    if (!content && !replaces) report(["content"], "needed, unless something is to be forgotten");
  },
);
