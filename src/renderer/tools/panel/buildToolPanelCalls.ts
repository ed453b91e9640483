/*
 * Turns the parts of stored messages into the replay's calls. Calls and results are gathered apart
 * in one pass and joined afterwards, so a result may stand before its call in the messages. Name,
 * arguments and times come from the call's part; the result then adds its content and decides
 * between completed and failed.
 */
import type { ChatMessage, ToolCallPart, ToolResultPart } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import { normalizeToolResult } from "../../chat/runtime/tools/normalizeToolResult.ts";
import { normalizeToolStatus } from "../../chat/runtime/tools/toolStatus.ts";
import { type ToolPanelCall, toolCallIdsMatch, unknownCall } from "./ToolPanelCall.ts";

/** The calls of stored messages, oldest first. A result whose call is missing stands at the end as a call of its own. */
export function buildToolPanelCalls(messages: readonly Pick<ChatMessage, "parts">[]): ToolPanelCall[] {
  // A Map keeps the place of a key's first insertion, and that is the order of the timeline.
  const calls = new Map<string, ToolPanelCall>();
  const results = new Map<string, ToolResultPart>();
  for (const part of messages.flatMap(({ parts }) => parts)) {
    // Of several calls with one id the first counts; of several results, the last.
    if (part.type === "tool-call" && !calls.has(part.toolCallId)) calls.set(part.toolCallId, callOf(part));
    if (part.type === "tool-result") results.set(part.toolCallId, part);
  }
  // An exact id is tried before a loose match. A call made up for a lone result joins the map too,
  // so a later result that matches it loosely goes to it.
  for (const [id, part] of results) {
    const call =
      calls.get(id) ??
      [...calls.values()].find(({ toolCallId }) => toolCallIdsMatch(toolCallId, id)) ??
      callBehind(part);
    // Stored under the call's own id and not the result's: a:part:2 updates a in place and adds no
    // entry.
    calls.set(call.toolCallId, withResult(call, part));
  }
  return [...calls.values()];
}

function callOf(part: ToolCallPart): ToolPanelCall {
  const { toolCallId, toolName, input, startedAt, endedAt, durationMs } = part;
  // Stored text is taken as it is, even when empty. Only when it is missing is input written out
  // as JSON.
  const argsRaw = part.arguments ?? (input === undefined || input === null ? "" : JSON.stringify(input));
  const status = normalizeToolStatus(part.status, part.state);
  return { ...unknownCall(toolCallId), toolName, argsRaw, status, startedAt, endedAt, durationMs };
}

/** The answers of the two web tools repeat what they were asked. */
function callBehind({ toolCallId, toolName, output }: ToolResultPart): ToolPanelCall {
  // A web_search answer whose data holds the query flasks gives {"query":"flasks"}. Other tools
  // get empty arguments.
  const key = toolName === "web_search" ? "query" : toolName === "web_fetch" ? "url" : undefined;
  const asked = key && asRecord(asRecord(output).data)[key];
  const argsRaw = key && typeof asked === "string" ? JSON.stringify({ [key]: asked }) : "";
  return { ...unknownCall(toolCallId), toolName, argsRaw };
}

function withResult(call: ToolPanelCall, part: ToolResultPart): ToolPanelCall {
  const result = normalizeToolResult(part);
  // The outcome replaces a stored status such as running; only cancelled outlasts the result.
  const outcome = result.status === "success" ? "completed" : "failed";
  return {
    ...call,
    result,
    resultContent: resultContentText(result.raw, result.summary, call.toolName === "tool_action"),
    status: call.status === "cancelled" ? "cancelled" : outcome,
  };
}

/**
 * { data: "Hi" } gives Hi, and { data: { content: "Hi" } } does too. With isShownWhole, or without
 * data, the output itself is written as JSON, even if it has a content field. The fallback serves
 * only when there is no output.
 */
function resultContentText(output: unknown, fallback: string | null, isShownWhole: boolean): string | null {
  if (output === undefined || output === null) return fallback;
  const shown = isShownWhole ? output : (asRecord(output).data ?? output);
  if (typeof shown === "string") return shown;
  const { content } = asRecord(shown);
  return shown !== output && typeof content === "string" ? content : JSON.stringify(shown, null, 2);
}
