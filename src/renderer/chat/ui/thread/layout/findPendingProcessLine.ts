import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import type { ContextCompactionStatus } from "../../../runtime/state/ChatRuntimeState.ts";
import { isSilentTool } from "../../tool-lines/catalog/silentTools.ts";
import type { ProcessLinePart } from "../../tool-lines/describeProcessLine.ts";
import { isProcessTool } from "../../tool-lines/processRuns.ts";
import { callIdOf, toolNameOf } from "./messageParts.ts";

export interface PendingProcessLine {
  message: UiMessage;
  part: ProcessLinePart & { id: string };
}

/** The step in the background that the running turn is at. It has a line only for as long as it runs. */
export function findPendingProcessLine(
  currentTurn: readonly UiMessage[],
  compaction: ContextCompactionStatus | null,
): PendingProcessLine | undefined {
  const latest = currentTurn.at(-1);
  if (latest && compaction) {
    const id = `context-compaction:${compaction.attemptId}`;
    return { message: latest, part: { id, name: "context_compaction", arguments: "{}", state: "input-streaming" } };
  }

  const endedIds = new Set(
    currentTurn.flatMap(({ parts }) => parts.filter(({ type }) => type === "tool-result").map(callIdOf)),
  );
  for (const message of currentTurn.toReversed()) {
    for (const part of message.parts.toReversed()) {
      const [id, name] = [callIdOf(part), toolNameOf(part)];
      if (part.type !== "tool-call" || part.state !== "input-streaming" || !id || !name) continue;
      if (!isSilentTool(name) || endedIds.has(id)) continue;
      // A search for tools has its line in the timeline already.
      return isProcessTool(name) ? undefined : { message, part: { ...part, id, name } };
    }
  }
  return undefined;
}
