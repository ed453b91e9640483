/*
 * Moves an update from phase to phase as a pure reducer: a state and an event go in, the next
 * state comes out, and neither object is changed. An event passes the staleness test first, and a
 * stale one gives back the very same state object. Otherwise the event's type picks the next
 * phase, except that a downloaded or installing update keeps its phase when a new check starts or
 * finds nothing.
 */
import type { UpdatePhase } from "#shared/update/updateRecords.ts";

export interface UpdateLifecycleState {
  phase: UpdatePhase;
  attemptId?: string;
  updateSessionId?: string;
  version?: string;
  mandatory: boolean;
}

/** `updateSessionId` names an offered update, `attemptId` one try at getting it, for diagnostics. */
interface Ids {
  attemptId?: string;
  updateSessionId?: string;
}

export type UpdateLifecycleEvent =
  | { type: "check-started"; attemptId: string }
  | { type: "check-finished" }
  | { type: "update-available"; attemptId: string; updateSessionId: string; version: string; mandatory: boolean }
  | ({ type: "download-started" } & Ids)
  | ({ type: "download-completed"; version: string; mandatory: boolean } & Ids)
  | ({ type: "install-started" } & Ids)
  | ({ type: "failed"; version?: string; mandatory: boolean } & Ids)
  | { type: "update-not-available" };

export const IDLE_LIFECYCLE: UpdateLifecycleState = { phase: "idle", mandatory: false };

export function reduceUpdateLifecycle(state: UpdateLifecycleState, event: UpdateLifecycleEvent): UpdateLifecycleState {
  if (isStaleUpdateEvent(state, event)) return state;
  const isReady = state.phase === "downloaded" || state.phase === "installing";
  switch (event.type) {
    case "check-started":
      // The attempt changes even where the phase stays, so an event that carries the earlier
      // attempt's id is stale from here on.
      return { ...state, phase: isReady ? state.phase : "checking", attemptId: event.attemptId };
    case "check-finished":
      // Closes only a check that is still open: after an offer or a failure the phase has already
      // moved on and must stay.
      return state.phase === "checking" ? { ...state, phase: "idle" } : state;
    case "update-available": {
      // Takes nothing over from the earlier state, so a replaced update can't leave its version or
      // ids behind.
      const { type: _, ...offer } = event;
      return { phase: "available", ...offer };
    }
    case "download-started":
      return { ...state, phase: "downloading" };
    case "download-completed":
      return { ...state, phase: "downloaded", version: event.version, mandatory: event.mandatory };
    case "install-started":
      return { ...state, phase: "installing" };
    case "failed":
      return {
        ...state,
        phase: "failed",
        attemptId: event.attemptId ?? state.attemptId,
        version: event.version ?? state.version,
        mandatory: event.mandatory,
      };
    case "update-not-available":
      return isReady ? state : { ...state, phase: "idle", version: undefined, mandatory: false };
  }
}

/** Whether the event belongs to an earlier update or attempt. A new offer never does: it replaces the earlier one. */
export function isStaleUpdateEvent(state: UpdateLifecycleState, event: UpdateLifecycleEvent): boolean {
  // A started check brings the new attempt id itself; comparing it with the current one would
  // throw the event away.
  if (event.type === "update-available" || event.type === "check-started") return false;
  const { attemptId, updateSessionId }: Ids & { type: string } = event;
  // Ids differ only when both sides have one: "a" against "b" is stale, "a" against undefined
  // isn't.
  const differ = (given?: string, current?: string) => Boolean(given && current && given !== current);
  return differ(updateSessionId, state.updateSessionId) || differ(attemptId, state.attemptId);
}
