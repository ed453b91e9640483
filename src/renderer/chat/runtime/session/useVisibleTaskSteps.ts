import type { StepStatus } from "@korvane/protocol";
import { useEffect, useMemo, useState } from "react";
import type { ChatRuntimeState } from "../state/ChatRuntimeState.ts";

export interface TaskStepItem {
  id: string;
  label: string;
  status: StepStatus;
}

const HOLD_MS = 1000;
const NO_STEPS: readonly TaskStepItem[] = [];

/** The steps of the running turn while any is open. A list that has just been finished stays for a moment. */
export function useVisibleTaskSteps(state: ChatRuntimeState): readonly TaskStepItem[] {
  const { todoCard, todoCardTurnId, hasLiveTodoCard, control } = state;
  const card = hasLiveTodoCard && control.sessionStatus === "in_progress" ? todoCard : null;
  const listKey = card && `${todoCardTurnId}:${card.listId}`;
  const steps = useMemo(
    () =>
      card?.items.map(({ id, subject, status }): TaskStepItem => {
        return { id, label: subject, status: status === "in_progress" ? "running" : status };
      }) ?? NO_STEPS,
    [card],
  );
  const hasOpenStep = steps.some(({ status }) => status !== "completed");

  /** The list that was last seen with an open step, until its hold is over. */
  const [shownKey, setShownKey] = useState<string | null>(null);
  const isShown = hasOpenStep || (listKey !== null && shownKey === listKey);
  if (shownKey !== (isShown ? listKey : null)) setShownKey(isShown ? listKey : null);
  const isHeld = isShown && !hasOpenStep;
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => setShownKey(null), HOLD_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);
  return isShown ? steps : NO_STEPS;
}
