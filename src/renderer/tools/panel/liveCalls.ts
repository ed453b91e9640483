/*
 * Folds the events of a run into a list of calls, and joins that list with the calls read from
 * storage. An event changes the call with its id or starts a new one, so the events may begin
 * midway through a call. Lists are never changed in place: an event gives a new list in which the
 * other calls remain the same objects, and the memo around the result panel depends on that.
 */
import type { ChatRunEvent, ToolResultPresentation } from "@korvane/protocol";
import { normalizeToolResult } from "../../chat/runtime/tools/normalizeToolResult.ts";
import { parseJson } from "../../chat/runtime/tools/toolArguments.ts";
import { normalizeToolStatus } from "../../chat/runtime/tools/toolStatus.ts";
import { type ToolPanelCall, unknownCall } from "./ToolPanelCall.ts";

type Calls = readonly ToolPanelCall[];

/** The same list for an event that isn't about a tool. */
export function applyToolEvent(calls: Calls, event: ChatRunEvent): Calls {
  switch (event.type) {
    case "TOOL_CALL_START":
      return upsertToolPanelCall(calls, event.toolCallId, () => ({
        toolName: event.toolCallName,
        startedAt: event.startedAt,
      }));
    case "TOOL_CALL_ARGS":
      // Deltas are appended as they come, so each must be applied once and in order.
      return upsertToolPanelCall(calls, event.toolCallId, ({ argsRaw }) => ({ argsRaw: argsRaw + event.delta }));
    case "TOOL_CALL_END": {
      const { toolCallId, status, endedAt, durationMs } = event;
      const ending = { status: normalizeToolStatus(status, undefined), endedAt, durationMs };
      return upsertToolPanelCall(calls, toolCallId, () => ending);
    }
    case "TOOL_CALL_RESULT": {
      const { toolCallId, content, ok, artifacts } = event;
      // The data is read from content, even when displayContent gives another text to show.
      const output = parseJson(content);
      const displayContent = event.displayContent ?? content;
      const presentation = event.presentation ?? inferPresentation(output);
      const result = normalizeToolResult({ output, ok, displayContent, presentation, artifacts });
      // The status stays as it is; TOOL_CALL_END is what sets it.
      return upsertToolPanelCall(calls, toolCallId, () => ({ resultContent: displayContent, result }));
    }
    default:
      return calls;
  }
}

/** The stored calls, then those that only events have told of. */
export function joinStoredAndLiveCalls(stored: Calls, live: Calls): ToolPanelCall[] {
  // Each stored call takes its live twin out of this map, so what is left at the end is unknown to
  // storage.
  const unstored = new Map(live.map((call) => [call.toolCallId, call]));
  const joined = stored.map((call) => {
    const heard = unstored.get(call.toolCallId);
    unstored.delete(call.toolCallId);
    // Only a stored call that still runs can be behind the events. For one that has ended, the
    // stored record stands and the live one is dropped.
    return heard && call.status === "running" ? caughtUp(call, heard) : call;
  });
  return [...joined, ...unstored.values()];
}

/** The call went on after it was read. The events may have begun anywhere in it. */
function caughtUp(stored: ToolPanelCall, heard: ToolPanelCall): ToolPanelCall {
  // The longer text wins. Events heard from midway hold only the tail, so 30 stored characters are
  // kept over 12 heard ones.
  const argsRaw = heard.argsRaw.length > stored.argsRaw.length ? heard.argsRaw : stored.argsRaw;
  // The name stays the stored one, since a call heard without its start has "". The stored
  // startedAt survives for the same reason: unknownCall sets no such field that could cover it. A
  // stored call that still runs has no result to lose.
  return { ...stored, ...heard, toolName: stored.toolName, argsRaw };
}

function upsertToolPanelCall(
  calls: Calls,
  id: string,
  changesOf: (call: ToolPanelCall) => Partial<ToolPanelCall>,
): Calls {
  const known = calls.findLast(({ toolCallId }) => toolCallId === id);
  const before = known ?? unknownCall(id);
  const after = { ...before, ...changesOf(before) };
  // Replaced where it stands, so a call keeps its place in the timeline as it goes on.
  return known ? calls.map((call) => (call === known ? after : call)) : [...calls, after];
}

function inferPresentation(data: unknown): ToolResultPresentation | undefined {
  if (data === undefined) return undefined;
  // typeof null is "object", hence the check before it: null becomes a receipt, as a string or a
  // number does.
  const kind = Array.isArray(data) ? "list" : data !== null && typeof data === "object" ? "key-value" : "receipt";
  return { version: 1, kind, data };
}
