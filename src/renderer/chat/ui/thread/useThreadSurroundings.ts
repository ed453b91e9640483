import { isEqual } from "es-toolkit";
import { useCallback, useMemo, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { UiMessage } from "../../runtime/messages/UiMessage.ts";
import { listSpawnCallIds } from "./sub-agents/subAgentEntries.ts";
import type { ThreadSurroundings } from "./ThreadContext.ts";

/** The value of `ThreadContext`. It stays the same object while text streams, whatever the host makes anew. */
export function useThreadSurroundings(messages: readonly UiMessage[], given: ThreadSurroundings): ThreadSurroundings {
  const next: ThreadSurroundings = {
    onToolCallClick: useSteadyCallback(given.onToolCallClick),
    onOpenFile: useSteadyCallback(given.onOpenFile),
    onOpenPlan: useSteadyCallback(given.onOpenPlan),
    onOpenSubAgent: useSteadyCallback(given.onOpenSubAgent),
    onOpenApprovalDetails: useSteadyCallback(given.onOpenApprovalDetails),
    reasoningByStepId: given.reasoningByStepId,
    completedThinkingStepIds: given.completedThinkingStepIds,
    subAgentStatuses: given.subAgentStatuses,
    spawnCallIds: useMemo(() => listSpawnCallIds(messages), [messages]),
    timeZone: given.timeZone,
  };
  const [held, setHeld] = useState(next);
  if (isEqual(held, next)) return held;
  setHeld(next);
  return next;
}

/** Calls the newest `callback`, and is missing while that is. */
export function useSteadyCallback<Args extends unknown[]>(callback: ((...args: Args) => void) | undefined) {
  const latest = useLatest(callback);
  const steady = useCallback((...args: Args) => latest.current?.(...args), [latest]);
  return callback && steady;
}
