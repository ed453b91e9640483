import { memo } from "react";
import type { UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import { useToolPresentationSnapshot } from "../../../runtime/ToolPresentationContext.ts";
import { WAITING_TOOL } from "../../../runtime/tools/toolNames.ts";
import { groupToolCalls } from "../groupToolCalls.ts";
import { AskedUserItem } from "./AskedUserItem.tsx";
import { type ToolCallClickHandler, ToolChip } from "./ToolChip.tsx";
import { ToolGroupChip } from "./ToolGroupChip.tsx";

interface ToolCallListProps {
  /** A run of calls, with the results of its questions and, at the end, its approvals. */
  parts: readonly UiMessagePart[];
  onToolCallClick?: ToolCallClickHandler;
}

export const ToolCallList = memo(function ToolCallList({ parts, onToolCallClick }: ToolCallListProps) {
  const entries = groupToolCalls(parts, useToolPresentationSnapshot());
  if (entries.length === 0) return null;
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {entries.map((entry) => {
        // A group is known by its first call, so it stays folded while calls join it.
        if (entry.kind === "group")
          return <ToolGroupChip key={entry.tools[0]?.tool.id} group={entry} onClick={onToolCallClick} />;
        if (entry.tool.name === WAITING_TOOL) return <AskedUserItem key={entry.tool.id} item={entry} />;
        return <ToolChip key={entry.tool.id} item={entry} onClick={onToolCallClick} />;
      })}
    </div>
  );
}, showsTheSame);

/** The thread cuts a new list out of its message for every piece of text, but the parts in it stay the same objects. */
function showsTheSame(before: ToolCallListProps, after: ToolCallListProps): boolean {
  return (
    before.onToolCallClick === after.onToolCallClick &&
    before.parts.length === after.parts.length &&
    before.parts.every((part, index) => part === after.parts[index])
  );
}
