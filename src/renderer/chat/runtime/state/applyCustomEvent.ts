import {
  type ActionApprovalPart,
  type ChatRunEventOf,
  mergeActionApproval,
  readCustomEvent,
  type SubAgentStatusUpdate,
} from "@korvane/protocol";
import { assertNever } from "#shared/assertNever.ts";
import type { ChatRuntimeState } from "./ChatRuntimeState.ts";
import { withEntry } from "./copyOnWrite.ts";
import { type EventEnvelope, eventTimeOf, presentationTurnOf } from "./EventEnvelope.ts";

/** An unknown name, or a value of the wrong form, changes nothing. */
export function applyCustomEvent(
  state: ChatRuntimeState,
  envelope: EventEnvelope,
  event: ChatRunEventOf<"CUSTOM">,
): ChatRuntimeState {
  const known = readCustomEvent(event);
  if (!known) return state;
  const turnId = presentationTurnOf(envelope);
  switch (known.name) {
    case "SUB_AGENT_STATUS":
      return withSubAgent(state, known.value);
    case "SESSION_TITLE_UPDATED":
      return withTitle(state, known.value.title, eventTimeOf(envelope));
    case "plan-review-updated":
      return { ...state, planReview: known.value.planReview };
    case "action-approval-updated":
      return withApproval(state, known.value.approval);
    case "MODEL_RETRY_STATUS": {
      if (!turnId) return state;
      const { attempt, maxAttempts, pauseSeconds } = known.value;
      const toldAt = Date.parse(eventTimeOf(envelope) ?? "");
      const goesOnAt = pauseSeconds && toldAt ? toldAt + pauseSeconds * 1000 : undefined;
      return { ...state, modelRetry: { turnId, retryNumber: attempt - 1, maxRetries: maxAttempts - 1, goesOnAt } };
    }
    default:
      return assertNever(known);
  }
}

function withSubAgent(state: ChatRuntimeState, update: SubAgentStatusUpdate): ChatRuntimeState {
  const held = state.subAgentStatuses.get(update.subSessionId);
  const { subSessionId, title, status, toolCallId = held?.toolCallId, description = held?.description } = update;
  const subAgent = { toolCallId, title, description, status };
  return { ...state, subAgentStatuses: withEntry(state.subAgentStatuses, subSessionId, subAgent) };
}

function withTitle(state: ChatRuntimeState, sessionTitle: string, updatedAt: string | null): ChatRuntimeState {
  if (sessionTitle === state.control.sessionTitle) return state;
  return {
    ...state,
    control: { ...state.control, sessionTitle, sessionTitleUpdatedAt: updatedAt, sessionTitleSource: "custom_event" },
  };
}

function withApproval(state: ChatRuntimeState, approval: ActionApprovalPart): ChatRuntimeState {
  const held = state.actionApprovalsByPartId.get(approval.partId);
  const newest = mergeActionApproval(held, approval);
  return { ...state, actionApprovalsByPartId: withEntry(state.actionApprovalsByPartId, approval.partId, newest) };
}
