/*
 * Keeps a timer for each reasoning step, by step id. Starting a step notes the local clock, and
 * ending it measures from that moment and marks the step as completed; the given start and end
 * times are stored but not used for the duration.
 */
import type { ChatRuntimeState, ReasoningStepTimer } from "./ChatRuntimeState.ts";
import { withEntry, withId } from "./copyOnWrite.ts";

export function startReasoningStep(
  state: ChatRuntimeState,
  stepId: string,
  startedAt: string | null,
  now: number,
): ChatRuntimeState {
  const step: ReasoningStepTimer = {
    stepId,
    status: "running",
    startedAt,
    endedAt: null,
    durationMs: null,
    expanded: true,
    observedStartedAtMs: now,
  };
  return { ...state, reasoningByStepId: withEntry(state.reasoningByStepId, stepId, step) };
}

export function endReasoningStep(
  state: ChatRuntimeState,
  stepId: string,
  endedAt: string | null,
  now: number,
): ChatRuntimeState {
  const held = state.reasoningByStepId.get(stepId);
  // Started at 2000 and ended at 2750, a step lasts 750 ms. One whose start wasn't seen gets 0.
  const step: ReasoningStepTimer = {
    stepId,
    status: "completed",
    startedAt: held?.startedAt ?? endedAt,
    endedAt,
    durationMs: Math.max(0, now - (held?.observedStartedAtMs ?? now)),
    expanded: false,
    observedStartedAtMs: held?.observedStartedAtMs,
    observedEndedAtMs: now,
  };
  return {
    ...state,
    completedThinkingStepIds: withId(state.completedThinkingStepIds, stepId),
    reasoningByStepId: withEntry(state.reasoningByStepId, stepId, step),
  };
}
