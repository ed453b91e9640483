/*
 * Lays process calls out as stages, which `groupProcessStages` cuts from the list. A stage of kind
 * "line" is a single call shown bare; the others become a folding step with their calls inside.
 * Both end in `CallLines`, which ties a click to the id of its call.
 */
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { GenericToolIcon } from "../catalog/getToolIcon.ts";
import { groupProcessStages, type ProcessStageKind, type ProcessToolCall } from "../processRuns.ts";
import { FoldingStep } from "./FoldingStep.tsx";
import { ProcessToolLine } from "./ProcessToolLine.tsx";
import type { ToolCallClickHandler } from "./ToolChip.tsx";

interface ProcessCallsProps {
  tools: readonly ProcessToolCall[];
  onToolCallClick?: ToolCallClickHandler;
}

/** How the agent found its tools, stage by stage. */
export function ProcessToolTimeline({ tools, onToolCallClick }: ProcessCallsProps) {
  // Returns before the wrapper is made, so an empty list leaves no empty box in the layout.
  if (tools.length === 0) return null;
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {groupProcessStages(tools).map((stage) =>
        stage.kind === "line" ? (
          <CallLines key={stage.tool.id} tools={[stage.tool]} onToolCallClick={onToolCallClick} />
        ) : (
          <ProcessToolStage key={stage.tools[0]?.id} {...stage} onToolCallClick={onToolCallClick} />
        ),
      )}
    </div>
  );
}

/**
 * `kind` picks the title's translation key, so a new kind needs a matching key that ends in
 * "Stage". The remaining props go on to `CallLines` untouched.
 */
export function ProcessToolStage({ kind, ...calls }: ProcessCallsProps & { kind: ProcessStageKind }) {
  const { t } = useTranslation("chat");
  return (
    <FoldingStep icon={GenericToolIcon} title={t(`tool.process.${kind}Stage`)}>
      <CallLines {...calls} />
    </FoldingStep>
  );
}

function CallLines({ tools, onToolCallClick }: ProcessCallsProps) {
  // A missing handler must stay undefined here: a wrapper made regardless would turn each line
  // into a button that does nothing.
  return tools.map((tool) => (
    <ProcessToolLine key={tool.id} part={tool} onClick={onToolCallClick && (() => onToolCallClick(tool.id))} />
  ));
}
