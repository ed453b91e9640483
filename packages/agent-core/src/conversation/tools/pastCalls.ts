import { type ActionApprovalPart, type ChatMessage, isPlainObject } from "@korvane/protocol";
import type { ToolOutput } from "./ToolOutput.ts";

export interface PastCall {
  toolCallId: string;
  toolName: string;
  startedAt: string;
  endedAt: string;
  input: unknown;
  /** Not one that is still open, or that the user rejected. */
  hasRun: boolean;
  ok: boolean;
  data: Record<string, unknown>;
  seenFiles: NonNullable<ToolOutput["seenFiles"]>;
  /** The model hasn't read what it brought. */
  isRefused: boolean;
  /** By the user, who was asked. */
  isAllowed: boolean;
}

/** The tool calls of these messages, each with its result. */
export function pastCallsIn(messages: ChatMessage[]): PastCall[] {
  const parts = messages.flatMap((message) => message.parts);
  const results = new Map(parts.flatMap((part) => (part.type === "tool-result" ? [[part.toolCallId, part]] : [])));
  const allowed = parts.filter((part) => part.type === "action-approval").filter(leaveIn);
  return parts.flatMap((part): PastCall[] => {
    if (part.type !== "tool-call") return [];
    const { toolCallId, toolName, status, startedAt = "", endedAt = "", input } = part;
    const result = results.get(toolCallId);
    return [
      {
        toolCallId,
        toolName,
        startedAt,
        endedAt,
        input,
        hasRun: result !== undefined && status !== "cancelled",
        ok: result?.ok ?? false,
        data: recordIn(result?.output, "data"),
        seenFiles: Object(Object(result?.output).seenFiles),
        isRefused: Object(result?.output).isRefused === true,
        isAllowed: allowed.some((it) => it.toolCallId === toolCallId),
      },
    ];
  });
}

/** The answer that allowed it, the only one that a decided card keeps. An import takes it away. */
export const leaveIn = ({ authorizationStatus, preview }: ActionApprovalPart) =>
  authorizationStatus === "allowed" ? preview.actions?.[0]?.actionId : undefined;

function recordIn(output: unknown, name: string): Record<string, unknown> {
  const value = isPlainObject(output) ? output[name] : undefined;
  return isPlainObject(value) ? value : {};
}
