/*
 * Shows one call as a button that reports the call's id when clicked. The label comes whole or
 * split into prefix, parameter and suffix, and `ChipLabel` styles those pieces separately. A
 * summary, if there is one, fills the rest of the row in grey.
 */
import { cn } from "../../../../ui-kit/cn.ts";
import type { ToolDisplayItem } from "../buildToolDisplayItem.ts";
import { StepText } from "./StepText.tsx";
import { stepButton, stepIcon } from "./stepStyles.ts";

export type ToolCallClickHandler = (toolCallId: string) => void;

/**
 * Without a handler the button is disabled but still shown, so the call can be read.
 */
export function ToolChip({ item, onClick }: { item: ToolDisplayItem; onClick?: ToolCallClickHandler }) {
  const { icon: ToolIcon, status, summary } = item;
  return (
    <button type="button" disabled={!onClick} className={stepButton} onClick={() => onClick?.(item.tool.id)}>
      <ToolIcon {...stepIcon(status)} />
      <ChipLabel item={item} />
      {summary && <StepText className="min-w-12 flex-1 text-gray-500">{summary}</StepText>}
    </button>
  );
}

/** Only the subject is cut short, so that the outcome can always be read. */
function ChipLabel({ item }: { item: ToolDisplayItem }) {
  // While running, all the pieces shimmer. After a failure the prefix and suffix turn red and the
  // parameter stays grey, so the colour marks the outcome and not the subject.
  const { status, label, labelPrefix, labelParameter, labelParameterHasLeadingSpace, labelSuffix } = item;
  // Tests for undefined, not for emptiness: an empty prefix still means that the label came in
  // pieces, and the parameter and suffix must be shown.
  if (labelPrefix === undefined) return <StepText status={status}>{label}</StepText>;
  return (
    <span className="flex min-w-0">
      <StepText status={status} className="shrink-0">
        {labelPrefix}
      </StepText>
      {labelParameter && (
        <StepText
          status={status === "running" ? status : undefined}
          className={cn(status !== "running" && "text-gray-500", labelParameterHasLeadingSpace && "ml-2")}
        >
          {labelParameter}
        </StepText>
      )}
      {labelSuffix && (
        <StepText status={status} className="shrink-0">
          {labelSuffix}
        </StepText>
      )}
    </span>
  );
}
