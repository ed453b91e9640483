import type { ChatEventMessage, ChatSnapshotResult } from "@korvane/protocol";
import { parseJson } from "../../../tools/display/arguments/toolArguments.ts";

export const SPAWN_AGENT = "spawn_agent";

/** A call that started a child session, known from the snapshot: its end may come long after its start was missed. */
export interface RestoredSubAgentCall {
  sessionId: string;
  messageId: string;
  turnId: string;
  logicalTurnId: string | undefined;
  toolCallId: string;
  /** JSON text. */
  arguments: string;
}

export function readRestoredSubAgentCalls(snapshot: ChatSnapshotResult | null): RestoredSubAgentCall[] {
  if (!snapshot) return [];
  const { sessionId, messages, turns } = snapshot;
  return messages.flatMap(({ role, messageId, turnId, parts }) =>
    parts.flatMap((part) => {
      if (role !== "assistant" || part.type !== "tool-call" || part.toolName !== SPAWN_AGENT) return [];
      const json: string | undefined = part.arguments ?? JSON.stringify(part.input);
      const logicalTurnId = turns.find((turn) => turn.turnId === turnId)?.logicalTurnId;
      return json ? { sessionId, messageId, turnId, logicalTurnId, toolCallId: part.toolCallId, arguments: json } : [];
    }),
  );
}

/** None unless exactly one call fits, and its arguments can be read. */
export function findRestoredCall(
  calls: readonly RestoredSubAgentCall[],
  { sessionId, turnId, logicalTurnId }: ChatEventMessage,
  toolCallId: string,
): RestoredSubAgentCall | undefined {
  const [found, another] = calls.filter(
    (call) =>
      call.sessionId === sessionId &&
      call.toolCallId === toolCallId &&
      (call.turnId === turnId ||
        (call.logicalTurnId === logicalTurnId && toolCallId.startsWith(`${logicalTurnId}:tool:${turnId}:`))),
  );
  return found && !another && parseJson(found.arguments) !== undefined ? found : undefined;
}
