import type { NormalizedToolResult } from "../../chat/runtime/tools/normalizeToolResult.ts";
import type { ToolStatus } from "../../chat/runtime/tools/toolStatus.ts";

/** One entry of the replay's timeline. */
export interface ToolPanelCall {
  toolCallId: string;
  /** Empty until known, as is `argsRaw`. */
  toolName: string;
  argsRaw: string;
  resultContent: string | null;
  result: NormalizedToolResult | null;
  status: ToolStatus;
  startedAt?: string;
  endedAt?: string;
  durationMs?: number;
}

export function unknownCall(toolCallId: string): ToolPanelCall {
  return { toolCallId, toolName: "", argsRaw: "", resultContent: null, result: null, status: "running" };
}

/** One id may be the other with a prefix, or with a part's number behind it. */
export function toolCallIdsMatch(one: string, other: string): boolean {
  const withoutPart = (id: string) => id.replace(/:part:\d+$/, "");
  return one.endsWith(`:${other}`) || other.endsWith(`:${one}`) || withoutPart(one) === withoutPart(other);
}
