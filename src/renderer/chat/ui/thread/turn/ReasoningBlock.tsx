import { BrainIcon } from "@phosphor-icons/react/Brain";
import { sum } from "es-toolkit";
import { use, useEffect, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../../markdown/ChatMarkdown.tsx";
import { stepIdOf } from "../../../runtime/messages/stepIdOf.ts";
import type { UiThinkingPart } from "../../../runtime/messages/UiMessage.ts";
import type { ReasoningStepTimer } from "../../../runtime/state/ChatRuntimeState.ts";
import { FoldingStep } from "../../tool-lines/lines/FoldingStep.tsx";
import { ThreadContext } from "../ThreadContext.ts";
import { statusText } from "./statusText.ts";
import { useNow } from "./useNow.ts";

interface ReasoningBlockProps {
  steps: readonly UiThinkingPart[];
  streaming: boolean;
  /** The agent has gone on to something else, or has stopped. */
  isOver: boolean;
}

type StepTimer = Pick<ReasoningStepTimer, "status" | "durationMs" | "observedStartedAtMs">;

/** Steps of reasoning in a row, as one line with their time. It opens only on a click. */
export function ReasoningBlock({ steps, streaming, isOver }: ReasoningBlockProps) {
  const { t } = useTranslation("chat");
  const { reasoningByStepId, completedThinkingStepIds } = use(ThreadContext);
  const [expanded, setExpanded] = useState(false);

  const timers = steps.flatMap((step) => reasoningByStepId?.get(stepIdOf(step) ?? "") ?? storedTimerOf(step) ?? []);
  const isComplete = isOver || steps.every((step) => completedThinkingStepIds?.has(stepIdOf(step) ?? ""));
  const isDone = isComplete || (timers.length > 0 && timers.every(({ status }) => status === "completed"));
  const now = useNow(!isDone && timers.some(({ observedStartedAtMs }) => observedStartedAtMs !== undefined));
  const durationMs =
    timers.length > 0 ? sum(timers.map((timer) => elapsedMs(timer, isDone ? undefined : now))) : undefined;

  useEffect(() => {
    if (isComplete) setExpanded(false);
  }, [isComplete]);
  useEffect(() => {
    if (!streaming) setExpanded(false);
  }, [streaming]);

  return (
    <FoldingStep
      icon={BrainIcon}
      title={statusText(t, isDone ? "reasoning-complete" : "reasoning", durationMs)}
      isRunning={!isDone}
      expanded={expanded}
      onExpandedChange={setExpanded}
    >
      <ChatMarkdown keepsLines tone="muted" isAnimating={streaming}>
        {steps.map(({ content }) => content).join("\n\n")}
      </ChatMarkdown>
    </FoldingStep>
  );
}

function storedTimerOf({ durationMs }: UiThinkingPart): StepTimer | undefined {
  return typeof durationMs === "number" ? { status: "completed", durationMs } : undefined;
}

function elapsedMs({ status, durationMs, observedStartedAtMs }: StepTimer, now: number | undefined): number {
  const isTicking = status === "running" && observedStartedAtMs !== undefined && now !== undefined;
  return isTicking ? Math.max(0, now - observedStartedAtMs) : (durationMs ?? 0);
}
