/*
 * Lays out one turn's row: its work goes under a header, its answers below, and artifacts, plan
 * facts and the reason for a cut-off go where they belong. The session's state is judged first,
 * because whether the turn still runs decides if artifacts and a cut-off notice may show. The
 * helpers further down each settle one such question from a message's facts and the thread's
 * state.
 */
import { mergeArtifacts } from "../../../runtime/state/finalizeTurn.ts";
import type { MessageFacts } from "./describeMessages.ts";
import type { PendingProcessLine } from "./findPendingProcessLine.ts";
import type { PlanFacts, ShownMessage, TurnHeader, TurnRow } from "./ThreadRow.ts";
import { isPlanDecisionPending, isSessionActive, type ThreadState } from "./ThreadState.ts";

interface WholeThread {
  pendingLine: PendingProcessLine | undefined;
  /** The last message that holds a plan. */
  planDocument: MessageFacts | undefined;
}

export function layOutTurn(
  turn: MessageFacts[],
  state: ThreadState,
  { pendingLine, planDocument }: WholeThread,
): TurnRow {
  const { sessionStatus, isStreaming } = state;
  const isActive = isSessionActive(sessionStatus);
  // A pending session is treated as not yet over, so its current turn still counts as current.
  const sessionTerminal = !isActive && sessionStatus !== "pending";
  const work = turn.filter(({ isWork }) => isWork);
  // A message without a turn belongs to no work, so it is shown as an answer.
  const answers = turn.filter(({ isFinal, turnId }) => isFinal || turnId === null);

  // The session being busy isn't enough: an older turn owns no current execution and so counts as
  // done, even while a newer one streams.
  const isRunning =
    (isActive || state.isRequestPending || isStreaming) && turn.some((entry) => entry.ownsCurrentExecution);
  const artifacts = isRunning
    ? []
    : mergeArtifacts(
        [],
        turn.flatMap(({ message }) => state.artifactsMap?.get(message.id) ?? []),
      );
  // The artifacts are shown once: with the last final result if there is one, otherwise by the row
  // itself.
  const carrier = answers.findLast(({ isFinalResult }) => isFinalResult);

  function show(entry: MessageFacts): ShownMessage {
    const streaming = isStreaming && entry.isLast && !entry.finalization;
    const isCurrentTurn = !sessionTerminal && entry.isCurrentTurn;
    return {
      message: entry.message,
      turnId: entry.turnId,
      streaming,
      isCurrentTurn,
      sessionTerminal,
      cancelled: sessionStatus === "interrupted",
      offersActions: !isCurrentTurn && isRatable(entry, state),
      artifacts: entry === carrier ? artifacts : [],
      plan: entry.isPlanMessage ? planFactsOf(entry, state, entry === planDocument) : undefined,
    };
  }

  const last = turn.at(-1);
  // Reasoning at the end is ignored. Text followed by thinking still ends in text, while text
  // followed by a tool call doesn't.
  const endsInText = last?.message.parts.findLast(({ type }) => type !== "thinking")?.type === "text";
  const header = headerOf(work, state);
  return {
    kind: "turn",
    header,
    cutOff: endsInText && !isRunning ? whyCutOff(last, state, header) : undefined,
    work: work.map(show),
    answers: answers.map(show),
    artifacts: carrier ? [] : artifacts,
    pendingLine: turn.some(({ message }) => message === pendingLine?.message) ? pendingLine?.part : undefined,
  };
}

function headerOf(work: MessageFacts[], { sessionStatus }: ThreadState): TurnHeader | undefined {
  // The first work message speaks for the whole turn here, whereas the execution may come from any
  // of them.
  const finalization = work[0]?.finalization;
  const execution = work.find((entry) => entry.execution)?.execution;
  if (!execution) return undefined;
  const isCurrent = work.some((entry) => entry.ownsCurrentExecution || entry.ownsTerminalExecution);
  // The header wants to be open while the turn isn't finalized, when the current execution says
  // so, or when a message with a tool call didn't complete.
  return {
    execution,
    waiting: isCurrent && sessionStatus === "waiting",
    finalized: finalization !== undefined,
    wantsExpanded: !finalization || (isCurrent && execution.expanded) || work.some(hasEndedAtWork),
  };
}

/** "Cancelled" or "Execution failed" alone would read as if nothing had been done. */
const hasEndedAtWork = ({ message, finalization }: MessageFacts) =>
  finalization?.status !== "completed" && message.parts.some(({ type }) => type === "tool-call");

function whyCutOff(entry: MessageFacts, state: ThreadState, header: TurnHeader | undefined): TurnRow["cutOff"] {
  const status = entry.finalization?.status;
  // The session's own interruption concerns the thread's last message alone; earlier turns go by
  // their finalization.
  if (status === "interrupted" || (state.sessionStatus === "interrupted" && entry.isLast)) return "stopped";
  // Only where neither header nor error card tells of it.
  return status === "failed" && !header && !hasErrorCard(entry, state) ? "failed" : undefined;
}

/** It goes with the next message. */
function hasErrorCard({ isLast, turnId }: MessageFacts, { runError, failedTurnId }: ThreadState): boolean {
  // When the failed turn is known, the card belongs to that turn's messages; otherwise it belongs
  // to the last message.
  return Boolean(runError) && (failedTurnId ? turnId === failedTurnId : isLast);
}

function isRatable(entry: MessageFacts, state: ThreadState): boolean {
  const wasCutOff = state.sessionStatus === "interrupted" && entry.isLast;
  return entry.isFinalResult && !entry.isInProgress && !wasCutOff && !hasErrorCard(entry, state);
}

function planFactsOf(
  { message, finalization }: MessageFacts,
  state: ThreadState,
  readSessionPlanDocument: boolean,
): PlanFacts {
  const review = state.planReview;
  const isUnderReview = review?.sourceMessageId === message.id && isPlanDecisionPending(review);
  // A plan can be edited while its own review awaits a decision and the document is explicitly
  // writable. A review without a document is read-only.
  return {
    turnFinalized: finalization !== undefined,
    runFinished: finalization?.status === "completed",
    editable: isUnderReview && review.document?.writable === true && !state.optimisticPlanReviewReadOnly,
    readSessionPlanDocument,
  };
}
