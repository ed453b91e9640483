/*
 * Works out the chat's next state from one action and the time passed in as `now`. Events, session
 * details and dismissed waitings go on to other modules; claims, local interruptions and refusals
 * are handled here, since they change the state without an event. A claim raises the running flags
 * and sets a timer going, which a refusal or an interruption then ends, with endLocally putting
 * the flags back.
 */
import type { WaitingAnswer } from "@korvane/protocol";
import { assertNever } from "#shared/assertNever.ts";
import { applyChatEvent } from "./applyChatEvent.ts";
import { type ChatRunError, type ChatRuntimeState, initialChatRuntimeState } from "./ChatRuntimeState.ts";
import type { EventEnvelope } from "./EventEnvelope.ts";
import { abortExecutionTimer, resumeExecutionTimer, startExecutionTimer } from "./executionTimer.ts";
import { endedFlags, runningFlags } from "./nextControlState.ts";
import { type LoadedDetail, reconcileSessionDetail } from "./reconcileSessionDetail.ts";
import { noOpenWaiting, resolveWaiting } from "./waitings.ts";

export type ChatRuntimeAction =
  | { type: "RESET" }
  | { type: "CHAT_EVENT"; msg: EventEnvelope }
  | { type: "REQUEST_CLAIMED" }
  | { type: "LOCAL_REQUEST_INTERRUPTED" }
  | { type: "CHAT_ERROR"; error: ChatRunError }
  | ({ type: "APPLY_SESSION_DETAIL" } & LoadedDetail)
  | { type: "DISMISS_WAITING"; waitingId: string; answers?: readonly WaitingAnswer[] };

/** Pure. Gives back the very same record for an action that is ignored as a whole, and callers rely on that. */
export function chatRuntimeReducer(state: ChatRuntimeState, action: ChatRuntimeAction, now: number): ChatRuntimeState {
  switch (action.type) {
    case "RESET":
      return initialChatRuntimeState;
    case "CHAT_EVENT":
      return applyChatEvent(state, action.msg, now);
    case "REQUEST_CLAIMED":
      return claimRequest(state, now);
    case "LOCAL_REQUEST_INTERRUPTED":
      return { ...endLocally(state, "interrupted"), execution: abortExecutionTimer(state.execution, "cancelled", now) };
    case "CHAT_ERROR":
      return refuseRequest(state, action.error, now);
    case "APPLY_SESSION_DETAIL":
      return reconcileSessionDetail(state, action, now);
    case "DISMISS_WAITING":
      return resolveWaiting(state, action.waitingId, action.answers);
    default:
      return assertNever(action);
  }
}

function claimRequest(state: ChatRuntimeState, now: number): ChatRuntimeState {
  const { activeTurnId, execution, control } = state;
  const isWaiting = control.sessionStatus === "waiting" || state.waitingId !== null;
  // A claim that answers an open waiting goes on with the same turn, so its timer keeps what it
  // has gathered: paused at 4000 ms and resumed, it reads 5500 after another 1500 ms. Any other
  // claim starts from 0 with no turn id.
  const answersWaiting = isWaiting && activeTurnId !== null && execution.turnId === activeTurnId;
  // runError is read from the old state before it is cleared. The failed turn's id stays in
  // pendingErrorCardRetry, so that a detail still reporting that failure can't bring its card
  // back.
  return {
    ...state,
    hasReceivedAgUiEvent: false,
    modelRetry: null,
    runError: null,
    failedTurnId: null,
    pendingErrorCardRetry: state.runError ? { failedTurnId: state.failedTurnId } : null,
    todoCard: null,
    hasLiveTodoCard: false,
    todoCardTurnId: null,
    control: { ...control, ...runningFlags },
    execution: answersWaiting
      ? resumeExecutionTimer(execution, activeTurnId, null, now)
      : startExecutionTimer(null, null, now),
  };
}

/** No event follows a refusal, so the run has to end here. The timer of a turn that ended earlier keeps its outcome. */
function refuseRequest(state: ChatRuntimeState, runError: ChatRunError, now: number): ChatRuntimeState {
  const timer = state.execution;
  // A request claimed at 1000 and refused at 1300 ends as failed with a duration of 300 ms.
  const execution = timer.status === "running" ? abortExecutionTimer(timer, "failed", now) : timer;
  return { ...endLocally(state, "failed"), runError, pendingErrorCardRetry: null, execution };
}

function endLocally(state: ChatRuntimeState, status: "interrupted" | "failed"): ChatRuntimeState {
  const control = { ...state.control, ...endedFlags(status) };
  return { ...state, ...noOpenWaiting, control, modelRetry: null, activeTurnId: null };
}
