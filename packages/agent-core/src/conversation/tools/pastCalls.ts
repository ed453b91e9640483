import { type ActionApprovalPart, type ApprovalPreviewItem, type ChatMessage, isPlainObject } from "@korvane/protocol";
import { completeAddress } from "./completeAddress.ts";

/** The model may give any other tool an address, too. That opens nothing. */
const OPENING_TOOLS = ["web_fetch", "bm_navigate", "bm_new_tab"];

export interface PastCall {
  toolCallId: string;
  toolName: string;
  startedAt: string;
  endedAt: string;
  input: unknown;
  /** Of a tool that opens a web address. */
  address: URL | undefined;
  /** Not one that is still open, or that the user rejected. */
  hasRun: boolean;
  ok: boolean;
  data: Record<string, unknown>;
  seenFiles: Record<string, unknown>;
  /** Known of failures only. */
  isOurs: boolean;
  /** The model hasn't read what it brought. */
  isRefused: boolean;
  /** By the user, who was asked. */
  isAllowed: boolean;
  /** What the user read before that. */
  shownItems: ApprovalPreviewItem[];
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
    const { url, action } = Object(input);
    const cards = allowed.filter((it) => it.toolCallId === toolCallId);
    const opens = toolName === "mcp_setup" ? action === "preflight" : OPENING_TOOLS.includes(toolName);
    return [
      {
        toolCallId,
        toolName,
        startedAt,
        endedAt,
        input,
        address: (opens && typeof url === "string" && URL.parse(completeAddress(url))) || undefined,
        hasRun: result !== undefined && status !== "cancelled",
        ok: result?.ok ?? false,
        data: recordIn(result?.output, "data"),
        seenFiles: recordIn(result?.output, "seenFiles"),
        isOurs: Object(result?.output).isOurs === true,
        isRefused: Object(result?.output).isRefused === true,
        isAllowed: cards.length > 0,
        shownItems: cards.flatMap(itemsOf),
      },
    ];
  });
}

/** The answer that allowed it, the only one that a decided card keeps. An import takes it away. */
export const leaveIn = ({ authorizationStatus, preview }: ActionApprovalPart) =>
  authorizationStatus === "allowed" ? preview.actions?.[0]?.actionId : undefined;

export const itemsOf = ({ preview }: ActionApprovalPart) =>
  preview.content?.flatMap(({ targetItemList }) => targetItemList ?? []) ?? [];

function recordIn(output: unknown, name: string): Record<string, unknown> {
  const value = isPlainObject(output) ? output[name] : undefined;
  return isPlainObject(value) ? value : {};
}
