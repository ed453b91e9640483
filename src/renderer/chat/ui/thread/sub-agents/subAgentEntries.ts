/*
 * Works out what a line about a child session says, from the call that started it. What the child
 * has told of itself comes first; failing that, the stored call and its result in the same message
 * are read. The ids of all spawning calls, in thread order, give the children their numbers. Ids
 * are compared loosely, because the live and the stored id of one call may differ.
 */
import { asRecord } from "#shared/looseRecords.ts";
import type { UiMessage, UiToolCallPart } from "../../../runtime/messages/UiMessage.ts";
import type { SubAgentStatus } from "../../../runtime/state/ChatRuntimeState.ts";
import { normalizeToolResult } from "../../../runtime/tools/normalizeToolResult.ts";
import { parseJson } from "../../../runtime/tools/toolArguments.ts";
import { normalizeToolStatus } from "../../../runtime/tools/toolStatus.ts";
import { callIdOf, SPAWN_TOOL, toolNameOf } from "../layout/messageParts.ts";
import type { ShownMessage } from "../layout/ThreadRow.ts";
import type { ThreadSurroundings } from "../ThreadContext.ts";

export interface SubAgentEntry {
  toolCallId: string;
  /** Empty when the call gave none. */
  title: string;
  status: SubAgentStatus["status"];
  /**
   * Without it, the line is shown but can't be opened.
   */
  subSessionId: string | undefined;
  iconIndex: number;
}

export function listSpawnCallIds(messages: readonly UiMessage[]): string[] {
  const ids: string[] = [];
  for (const { parts } of messages) {
    for (const part of parts) {
      if (part.type === "tool-call" && toolNameOf(part) === SPAWN_TOOL) ids.push(callIdOf(part) ?? "");
    }
  }
  // A Set keeps the place of the first occurrence, so a repeated id doesn't shift the numbers: a,
  // b, a gives a, b.
  return [...new Set(ids)];
}

/** The child that a call started, when exactly one says so. */
export function findSubAgentStatus(statuses: ThreadSurroundings["subAgentStatuses"], toolCallId: string) {
  // Two matches are as good as none, since a guess could open the wrong child.
  const [match, ...others] = [...(statuses ?? [])].filter(
    ([, task]) => task.toolCallId && matchesToolCallId(task.toolCallId, toolCallId),
  );
  return match && others.length === 0 ? { subSessionId: match[0], task: match[1] } : undefined;
}

/** None for a call of the running turn whose child hasn't told of itself yet: that one has a process line. */
export function buildSubAgentEntry(
  call: UiToolCallPart,
  { message, isCurrentTurn, streaming, cancelled }: ShownMessage,
  { subAgentStatuses, spawnCallIds = [] }: ThreadSurroundings,
): SubAgentEntry | undefined {
  const toolCallId = callIdOf(call) ?? "";
  // An id that isn't in the list gives -1, which is raised to 0 so that the icon still has a
  // number and a colour.
  const known = { toolCallId, iconIndex: Math.max(0, spawnCallIds.indexOf(toolCallId)) };
  const live = findSubAgentStatus(subAgentStatuses, toolCallId);
  if (live)
    return { ...known, title: live.task.title ?? "", status: live.task.status, subSessionId: live.subSessionId };
  if (isCurrentTurn) return undefined;

  const result = message.parts
    .filter((part) => part.type === "tool-result")
    .find((part) => part.toolCallId === toolCallId);
  const callStatus = normalizeToolStatus(call.status, call.state);
  const { description } = asRecord(parseJson(call.arguments));

  function statusOf(): SubAgentEntry["status"] {
    // Failure is asked about first, so a cancelled call whose result is an error counts as failed.
    if (callStatus === "failed" || (result && normalizeToolResult(result).status === "error")) return "failed";
    // Stopping a later turn doesn't interrupt a child that had finished.
    if (callStatus === "cancelled" || (cancelled && !result)) return "interrupted";
    return streaming ? "in_progress" : "completed";
  }

  return {
    ...known,
    title: typeof description === "string" ? description.trim() : "",
    status: statusOf(),
    subSessionId: readSubSessionId(call.result) ?? readSubSessionId(result?.output),
  };
}

function readSubSessionId(value: unknown): string | undefined {
  const { sessionId, presentation } = asRecord(value);
  // The id may stand at the top or within the presentation's data. Anything that isn't a string,
  // or is empty, is passed over.
  return [sessionId, asRecord(asRecord(presentation).data).sessionId]
    .filter((id) => typeof id === "string")
    .find(Boolean);
}

/** A stored call's id may wrap the one that was streamed, in one of two ways. */
function matchesToolCallId(one: string, other: string): boolean {
  if (one === other) return true;
  // The first way: "m1:tool-call:c7:part:0" wraps "c7". An id that isn't wrapped gives undefined
  // and is compared as it stands.
  const [inOne, inOther] = [one, other].map((id) => /^.+:tool-call:(.+):part:\d+$/s.exec(id)?.[1]);
  if (inOne || inOther) return (inOne ?? one) === (inOther ?? other);
  // The second way: "t1:tool:exec:c7" wraps "c7", because it ends in ":c7" and what precedes that
  // contains ":tool:". A mere common ending is not enough.
  const wraps = (outer: string, inner: string) =>
    outer.endsWith(`:${inner}`) && outer.slice(0, -inner.length - 1).includes(":tool:");
  return wraps(one, other) || wraps(other, one);
}
