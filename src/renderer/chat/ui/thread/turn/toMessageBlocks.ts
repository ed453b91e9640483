import type { ActionApprovalPart } from "@korvane/protocol";
import type { UiMessagePart, UiThinkingPart, UiToolCallPart } from "../../../runtime/messages/UiMessage.ts";
import { WAITING_TOOL } from "../../../runtime/tools/toolNames.ts";
import { isSilentTool } from "../../tool-lines/catalog/silentTools.ts";
import {
  collectProcessToolRun,
  isProcessTool,
  isProcessToolRunStart,
  type ProcessToolCall,
} from "../../tool-lines/processRuns.ts";
import { callIdOf, isBlankText, isSilentPart, SPAWN_TOOL, toolNameOf } from "../layout/messageParts.ts";
import type { SubAgentEntry } from "../sub-agents/subAgentEntries.ts";

/** One thing that is drawn for a message. `key` stays as the message grows. */
export type MessageBlock = { key: string } & (
  | { kind: "text"; content: string }
  | { kind: "reasoning"; steps: UiThinkingPart[]; isFollowed: boolean }
  | { kind: "tools"; parts: UiMessagePart[] }
  | { kind: "tool-search"; calls: ProcessToolCall[] }
  | { kind: "sub-agents"; entries: SubAgentEntry[] }
  | { kind: "approval"; approval: ActionApprovalPart }
);

type Block<Kind> = MessageBlock & { kind: Kind };

/** Cuts a message into what is drawn. Calls in a row make one list and reasoning in a row one block, across what isn't shown. */
export function toMessageBlocks(
  parts: readonly UiMessagePart[],
  subAgentOf: (call: UiToolCallPart) => SubAgentEntry | undefined,
): MessageBlock[] {
  const blocks: MessageBlock[] = [];
  const silentCallIds = new Set(parts.filter((part) => isSilentTool(toolNameOf(part))).map(callIdOf));
  const nextKey = (kind: MessageBlock["kind"]) => `${kind}:${blocks.filter((block) => block.kind === kind).length}`;
  let reasoning: Block<"reasoning"> | undefined;
  let tools: Block<"tools"> | undefined;

  for (const [index, part] of parts.entries()) {
    if (part.type === "thinking" && !/\S/.test(part.content)) continue;
    const name = toolNameOf(part);
    const isHidden = isSilentPart(part) || (part.type === "tool-result" && silentCallIds.has(part.toolCallId));
    if (reasoning && part.type !== "thinking" && !isHidden) {
      reasoning.isFollowed = true;
      reasoning = undefined;
    }
    const continuesList =
      part.type === "tool-call" || part.type === "tool-result" || part.type === "context-compaction";
    if (!continuesList || isProcessTool(name)) tools = undefined;

    if (part.type === "text") {
      if (!isBlankText(part)) blocks.push({ kind: "text", key: nextKey("text"), content: part.content });
    } else if (part.type === "thinking") {
      if (!reasoning) {
        reasoning = { kind: "reasoning", key: nextKey("reasoning"), steps: [], isFollowed: false };
        blocks.push(reasoning);
      }
      reasoning.steps.push(part);
    } else if (part.type === "action-approval") {
      if (part.authorizationStatus !== "pending") blocks.push({ kind: "approval", key: part.partId, approval: part });
    } else if (part.type === "tool-result") {
      if (name === WAITING_TOOL) tools?.parts.push(part);
    } else if (part.type === "tool-call" && name) {
      if (name === SPAWN_TOOL) {
        const entry = subAgentOf(part);
        if (entry) blocks.push({ kind: "sub-agents", key: `sub-agents:${callIdOf(part)}`, entries: [entry] });
      } else if (isProcessTool(name)) {
        if (!isProcessToolRunStart(parts, index)) continue;
        blocks.push({ kind: "tool-search", key: nextKey("tool-search"), calls: collectProcessToolRun(parts, index) });
      } else if (!isSilentTool(name)) {
        if (!tools) {
          tools = { kind: "tools", key: nextKey("tools"), parts: [] };
          blocks.push(tools);
        }
        tools.parts.push(part);
      }
    }
  }

  for (const block of blocks) {
    if (block.kind === "tools") block.parts.push(...bindApprovalsToToolCalls(parts, block.parts));
  }
  return blocks;
}

/** Sub-agents with nothing drawn between them are one group, even across the messages of their turn. */
export function joinSubAgentRuns(blocksOfMessages: MessageBlock[][]): MessageBlock[][] {
  let run: Block<"sub-agents"> | undefined;
  return blocksOfMessages.map((blocks) =>
    blocks.flatMap((block) => {
      if (block.kind === "sub-agents" && run) {
        run.entries.push(...block.entries);
        return [];
      }
      run = block.kind === "sub-agents" ? { ...block, entries: [...block.entries] } : undefined;
      return run ?? block;
    }),
  );
}

/** An approval may name its call by the last piece of an id of the form TURN:tool:SEGMENT:CALL. */
function bindApprovalsToToolCalls(
  parts: readonly UiMessagePart[],
  listed: readonly UiMessagePart[],
): ActionApprovalPart[] {
  const callIds = [...new Set(listed.flatMap((part) => callIdOf(part) ?? []))];
  return parts.flatMap((part) => {
    if (part.type !== "action-approval") return [];
    const [toolCallId, ...others] = callIds.filter(
      (id) => id === part.toolCallId || /^.+?:tool:[^:]+:(.*)$/s.exec(id)?.[1] === part.toolCallId,
    );
    if (!toolCallId || others.length > 0) return [];
    return toolCallId === part.toolCallId ? part : { ...part, toolCallId };
  });
}
