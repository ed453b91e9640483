import { existsSync } from "node:fs";
import type { ChatArtifact, ChatRunEventBody, ToolCallPart } from "@korvane/protocol";
import { plainStartOf, textOf } from "../../ground/model/messageText.ts";
import type { Turn, TurnError } from "../../ground/store/Turn.ts";
import { NOTES, type ToolOutput } from "../tools/ToolOutput.ts";
import { reviewAfterTurn } from "./planReviews.ts";
import type { Run } from "./Run.ts";
import { findingsOf, resultOfTurn } from "./resultOfTurn.ts";
import { millisecondsBetween } from "./Transcript.ts";

export const PROVIDER = "korvane";

export type TurnOutcome =
  { status: "completed" } | { status: "failed"; error: TurnError } | { status: "interrupted"; reason: string };

/** Closes what is open, stores the end of run and turn, and only then tells of both. */
export function endTurn(run: Run, outcome: TurnOutcome): Turn {
  const { store, transcript, services } = run;
  closeOpenWork(run);
  const { status } = outcome;
  const planReview = reviewAfterTurn(run, status === "completed");
  const turns = store.turns.logicalTurnOf(run.turn);
  // The agent may have removed a file again that only helped it.
  const artifacts = turns
    .flatMap(({ id }) => store.artifacts.ofTurn(id))
    .filter(({ filePath }) => !filePath || existsSync(filePath));
  // The pages fold away all but the answer: never a plan, and not what a turn that broke off has written of one.
  const answer =
    transcript.messages.find(({ messageId }) => messageId === planReview?.sourceMessageId) ??
    (status === "completed" ? transcript.answerOrEmpty() : transcript.answer());
  if (answer && artifacts.length > 0) transcript.attachArtifacts(answer, artifacts);
  const endedAt = services.surroundings.timestamp();
  const turn: Turn = {
    ...run.turn,
    status,
    endedAt,
    workedMs: run.turn.workedMs + (run.turn.waiting ? 0 : millisecondsBetween(run.turn.runStartedAt, endedAt)),
    waiting: null,
    error: outcome.status === "failed" ? outcome.error : null,
    finalAssistantMessageId: answer?.messageId ?? null,
    hasExecutions: turns.some(({ id }) => store.executions.ofTurn(id).length > 0),
  };
  store.saveCheckpoint(turn, { roundsDone: run.roundsDone });
  const session = store.atomically(() => {
    store.turns.save(turn, endedAt);
    const interruptReason = outcome.status === "interrupted" ? outcome.reason : null;
    const review = planReview && { planReview };
    // The todo card goes with its turn, as it does in the pages.
    const ended = { status, interruptReason, todoCard: null, updatedAt: endedAt };
    return store.sessions.update(turn.sessionId, { ...ended, ...review });
  });

  run.emit(runEndOf(run, outcome, textOf(answer), artifacts));
  run.emit({
    type: "TURN_FINALIZED",
    turnId: turn.id,
    status,
    endedAt,
    durationMs: turn.workedMs,
    finalAssistantMessageId: turn.finalAssistantMessageId,
    artifacts,
    actionResultsQueryEnabled: turn.hasExecutions,
  });
  if (planReview) run.emitCustom({ name: "plan-review-updated", value: { planReview } });
  run.end();

  services.log.info("turn ended", { sessionId: session.id, turnId: turn.id, status, errorCode: turn.error?.code });
  if (status === "interrupted") services.inbox.closeWaitings(session.id);
  else if (!session.parent) {
    const title = planReview && status === "completed" ? run.say("inbox.planAwaits") : undefined;
    services.inbox.raise(session, status, plainStartOf(resultOfTurn(store, turn) || session.title, 120), title);
  }
  return turn;
}

function closeOpenWork(run: Run): void {
  const { transcript, store, turn } = run;
  transcript.endProse();
  for (const compaction of transcript.partsOf("context-compaction")) {
    if (compaction.status === "running") transcript.endCompaction(compaction, "cancelled");
  }
  const begunCalls = new Set(store.begunCalls.ofTurn(turn.id).map(({ toolCallId }) => toolCallId));
  for (const call of transcript.openCalls()) {
    transcript.endCall(call, "cancelled", cancellationOf(run, call, begunCalls.has(call.toolCallId)));
  }
  for (const approval of transcript.partsOf("action-approval")) {
    const isOpen = approval.toolExecutionStatus === "not_started" || approval.toolExecutionStatus === "running";
    if (isOpen) transcript.changeApproval(approval, { toolExecutionStatus: "cancelled" });
  }
  for (const execution of store.executions.ofTurn(turn.id)) {
    if (execution.executionStatus !== "processing") continue;
    store.executions.save(turn, execution.executionId, { ...execution, executionStatus: "stopped" });
  }
}

function cancellationOf({ store, turn }: Run, { toolName, toolCallId }: ToolCallPart, hasBegun: boolean): ToolOutput {
  const { waiting, sessionId } = turn;
  if (toolName === "request_user_waiting" && waiting) {
    // The pages show a question's cards from its result.
    const { waitingId, cards } = waiting;
    return { ok: false, data: { waitingId, cards, resolution: "cancelled", answers: [] } };
  }
  const child = store.sessions.childrenOf(sessionId).find(({ parent }) => parent?.toolCallId === toolCallId);
  const last = child && store.turns.latestOf(child.id);
  if (last) return { ok: false, data: { status: last.status, content: findingsOf(store, last) }, note: NOTES.failed };
  return hasBegun
    ? { ok: false, data: { toolExecutionStatus: "unknown" }, note: NOTES.cutOff }
    : { ok: false, data: { toolExecutionStatus: "cancelled" }, note: NOTES.notBegun };
}

function runEndOf(
  { ids, turn }: Run,
  outcome: TurnOutcome,
  content: string,
  artifacts: ChatArtifact[],
): ChatRunEventBody {
  switch (outcome.status) {
    case "completed": {
      const metadata = artifacts.length > 0 ? { metadata: { turnArtifacts: artifacts } } : {};
      return { type: "RUN_FINISHED", ...ids, content, provider: PROVIDER, model: turn.modelRef, ...metadata };
    }
    case "failed": {
      const { message, retryable, type, code, suggestion } = outcome.error;
      return { type: "RUN_ERROR", ...ids, message, retryable, errorType: type, errorCode: code, suggestion };
    }
    case "interrupted":
      return {
        type: "RUN_CANCELLED",
        ...ids,
        presentationDisposition: "keep",
        userMessageId: turn.userMessageId ?? undefined,
      };
  }
}
