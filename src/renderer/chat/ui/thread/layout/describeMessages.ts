import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import type { TurnFinalization } from "../../../runtime/state/ChatRuntimeState.ts";
import { type ExecutionTimer, idleExecutionTimer, settledStatusOf } from "../../../runtime/state/executionTimer.ts";
import { getMessageTurnId, hasContent, isBlankText } from "./messageParts.ts";
import { isSessionActive, type ThreadState } from "./ThreadState.ts";

/** Where a message stands in the conversation. Work and answer are told apart by the turn's finalization alone. */
export interface MessageFacts {
  message: UiMessage;
  turnId: string | null;
  finalization: TurnFinalization | undefined;
  isLast: boolean;
  isLastUserMessage: boolean;
  isAfterLastUser: boolean;
  isWork: boolean;
  /** Its turn names it as the answer. */
  isFinal: boolean;
  /** The same, and it has text and tells of no waiting, failure or interruption. */
  isFinalResult: boolean;
  isCurrentTurn: boolean;
  isInProgress: boolean;
  ownsCurrentExecution: boolean;
  ownsTerminalExecution: boolean;
  execution: ExecutionTimer | undefined;
  isPlanMessage: boolean;
}

/** `planSourceIds` are the messages that have been under review. */
export function describeMessages(
  messages: readonly UiMessage[],
  state: ThreadState,
  planSourceIds: ReadonlySet<string>,
): MessageFacts[] {
  const { activeTurnId, isStreaming, execution } = state;
  const isActive = isSessionActive(state.sessionStatus);
  const lastUserIndex = messages.findLastIndex(({ role }) => role === "user");
  const lastAssistant = messages.findLast(({ role }) => role === "assistant");
  const lastTurnId = lastAssistant && getMessageTurnId(lastAssistant);

  return messages.map((message, index) => {
    const turnId = getMessageTurnId(message);
    const finalization = turnId ? state.finalizationsByTurnId?.get(turnId) : undefined;
    const isAssistant = message.role === "assistant";
    const isLastAssistant = message === lastAssistant;
    const isAfterLastUser = index > lastUserIndex;
    const isFinal = finalization?.finalAssistantMessageId === message.id;

    const isCurrentTurn = activeTurnId
      ? isAssistant && (turnId ? turnId === activeTurnId : isLastAssistant)
      : !finalization && isStreaming && isLastAssistant;
    // A turn may be under way before its id is known, as in a session that was opened in mid-run.
    const mayBeRunning = !finalization && !activeTurnId && isAfterLastUser;
    const isOfLastTurn = isLastAssistant || (turnId !== null && turnId === lastTurnId);
    const ownsCurrentExecution = isCurrentTurn || (mayBeRunning && isActive && lastUserIndex >= 0 && isOfLastTurn);
    const ownsTerminalExecution = !activeTurnId && turnId !== null && turnId === execution?.turnId;
    const isOfExecution = ownsCurrentExecution || ownsTerminalExecution;
    // Between the next send and the next snapshot, nobody knows how long the last turn took. Its work stays folded.
    const untimed = finalization && { ...idleExecutionTimer, status: settledStatusOf(finalization.status) };

    return {
      message,
      turnId,
      finalization,
      isLast: index === messages.length - 1,
      isLastUserMessage: index === lastUserIndex,
      isAfterLastUser,
      isWork: isAssistant && turnId !== null && !isFinal && hasContent(message),
      isFinal,
      isFinalResult: isAssistant && isFinal && isPlainAnswer(message),
      isCurrentTurn,
      isInProgress: Boolean(isActive || state.isRequestPending) && (isCurrentTurn || (mayBeRunning && isLastAssistant)),
      ownsCurrentExecution,
      ownsTerminalExecution,
      execution: (isOfExecution ? execution : state.executionByTurnId?.get(turnId ?? "")) ?? untimed,
      isPlanMessage: isAssistant && (planSourceIds.has(message.id) || (state.planTurnIds?.has(turnId ?? "") ?? false)),
    };
  });
}

function isPlainAnswer({ metadata, parts }: UiMessage): boolean {
  if (metadata?.waiting || metadata?.runError || metadata?.interruption) return false;
  return parts.some((part) => part.type === "text" && !isBlankText(part));
}
