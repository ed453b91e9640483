import { use, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import type { UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import { ProcessToolLine } from "../../tool-lines/lines/ProcessToolLine.tsx";
import { ArtifactList } from "../artifacts/ArtifactList.tsx";
import { SPAWN_TOOL } from "../layout/messageParts.ts";
import type { ShownMessage, TurnRow } from "../layout/ThreadRow.ts";
import { buildSubAgentEntry, findSubAgentStatus } from "../sub-agents/subAgentEntries.ts";
import { ThreadContext } from "../ThreadContext.ts";
import { AssistantMessage } from "./AssistantMessage.tsx";
import { ExecutionHeader } from "./ExecutionHeader.tsx";
import { joinSubAgentRuns, toMessageBlocks } from "./toMessageBlocks.ts";

/** A turn of the assistant: its header, the work behind it, then its answer and files. */
export function AssistantTurn({ header, cutOff, work, answers, artifacts, pendingLine }: TurnRow) {
  const { t } = useTranslation("chat");
  const surroundings = use(ThreadContext);
  const { onOpenFile, onToolCallClick, subAgentStatuses } = surroundings;
  const [expanded, setExpanded] = useFolding(header?.wantsExpanded ?? true);

  // Work and answers are siblings, so the text that was being written stays in the page when it becomes the answer.
  const shown = expanded ? [...work, ...answers] : answers;
  const blocks = joinSubAgentRuns(
    shown.map((entry) => toMessageBlocks(partsOf(entry), (call) => buildSubAgentEntry(call, entry, surroundings))),
  );
  const hasOwnChip = pendingLine?.name === SPAWN_TOOL && findSubAgentStatus(subAgentStatuses, pendingLine.id);

  return (
    <>
      {header && <ExecutionHeader {...header} expanded={expanded} onToggle={() => setExpanded(!expanded)} />}
      {shown.map((entry, index) => (
        <AssistantMessage
          key={entry.message.id}
          {...entry}
          blocks={blocks[index] ?? []}
          isPastWork={header?.finalized === true && work.includes(entry)}
        />
      ))}
      {cutOff && (
        <p className="text-muted-foreground text-xs">
          {t(cutOff === "stopped" ? "actions.statusStopped" : "actions.statusFailed")}
        </p>
      )}
      <ArtifactList artifacts={artifacts} onOpenFile={onOpenFile} />
      {pendingLine && !hasOwnChip && (
        <ProcessToolLine part={pendingLine} onClick={onToolCallClick && (() => onToolCallClick(pendingLine.id))} />
      )}
    </>
  );
}

/** The user's choice holds until the turn itself wants something else. */
function useFolding(wanted: boolean): [boolean, (expanded: boolean) => void] {
  const [choice, setChoice] = useState({ wanted, expanded: wanted });
  if (choice.wanted !== wanted) setChoice({ wanted, expanded: wanted });
  return [choice.expanded, (expanded) => setChoice({ wanted, expanded })];
}

/** In a session that was stopped, a call that never ended isn't running any more. */
function partsOf({ message, cancelled }: ShownMessage): readonly UiMessagePart[] {
  if (!cancelled) return message.parts;
  return message.parts.map((part) =>
    part.type === "tool-call" && (part.state === "input-streaming" || part.state === "input-available")
      ? { ...part, state: "cancelled" }
      : part,
  );
}
