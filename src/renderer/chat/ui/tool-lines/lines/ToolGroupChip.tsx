/*
 * Shows a group of calls as one folding step with a chip for each call; clicks on the chips report
 * their own calls, while the title just folds.
 */
import type { ToolDisplayGroup } from "../groupToolCalls.ts";
import { FoldingStep } from "./FoldingStep.tsx";
import { type ToolCallClickHandler, ToolChip } from "./ToolChip.tsx";

export function ToolGroupChip({ group, onClick }: { group: ToolDisplayGroup; onClick?: ToolCallClickHandler }) {
  // The same test by which `toGroup` picks the label, so shimmer and wording agree.
  const isRunning = group.tools.some(({ status }) => status === "running");
  return (
    <FoldingStep icon={group.icon} title={group.label} isRunning={isRunning} quietCaret>
      {group.tools.map((item) => (
        <ToolChip key={item.tool.id} item={item} onClick={onClick} />
      ))}
    </FoldingStep>
  );
}
