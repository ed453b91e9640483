import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { normalizeToolName } from "../../runtime/tools/toolNames.ts";

/** A call in one form, whether it was stored or streamed. */
export interface NormalizedToolCall {
  type: "tool-call";
  id: string;
  name: string;
  arguments: string;
  /** What the presentation rules test: absent means `arguments`, null switches the rules off. */
  conditionArguments?: string | null;
  state?: string;
  status?: string;
  result?: unknown;
  isCutOff?: boolean;
}

/** Undefined for another kind of part, and for a call without a name or an id. */
export function normalizeToolCallPart(part: UiMessagePart): NormalizedToolCall | undefined {
  if (part.type !== "tool-call") return undefined;
  const { toolCallId: id, toolName: name, conditionArguments, state, status, result, isCutOff } = part;
  if (typeof id !== "string" || typeof name !== "string") return undefined;
  return {
    type: "tool-call",
    id,
    name: normalizeToolName(name),
    arguments: part.arguments ?? JSON.stringify(part.input ?? {}),
    ...(conditionArguments !== undefined && { conditionArguments }),
    ...(state !== undefined && { state }),
    ...(status !== undefined && { status }),
    ...(result !== undefined && { result }),
    ...(isCutOff && { isCutOff }),
  };
}
