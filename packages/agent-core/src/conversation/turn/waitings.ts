import type { ChatRequestMessage, ToolCallPart, WaitingAnswer, WaitingCard, WaitingRequest } from "@korvane/protocol";
import { quotable } from "../../ground/model/messageText.ts";
import { noteLeave, noteOutsideText } from "../tools/leave.ts";
import type { Operation, Question } from "../tools/Tool.ts";
import type { Run } from "./Run.ts";
import { millisecondsBetween } from "./Transcript.ts";

const REJECT = "reject";

export type UserNeeded =
  | ({ kind: "clarification"; call: ToolCallPart } & Question)
  | { kind: "approval"; calls: { call: ToolCallPart; operation: Operation }[] }
  | ({ kind: "child-approval" } & Question);

/** Ends the run, but not its turn: everything needed to go on is stored, so the answer may come after a restart. */
export function waitForUser(run: Run, needed: UserNeeded): void {
  const { store, turn, services } = run;
  const requestedAt = services.surroundings.timestamp();
  const { waitingId, cards } = needed.kind === "approval" ? requestApprovals(run, needed.calls, requestedAt) : needed;
  const waiting: WaitingRequest = {
    waitingId,
    version: 1,
    waitingKind: needed.kind === "clarification" ? "clarification" : "approval",
    cards,
    title: cards[0]?.title ?? null,
    description: null,
    prompt: null,
    selectionMode: null,
    options: null,
    actions: null,
    requestedAt,
    expiresAt: null,
  };
  const workedMs = turn.workedMs + millisecondsBetween(turn.runStartedAt, requestedAt);
  store.saveCheckpoint(turn, { roundsDone: run.roundsDone });
  const session = store.atomically(() => {
    store.turns.save({ ...turn, status: "waiting", waiting, workedMs }, requestedAt);
    return store.sessions.update(turn.sessionId, { status: "waiting", updatedAt: requestedAt });
  });
  const toolCall = needed.kind === "clarification" ? { toolCallId: needed.call.toolCallId } : {};
  run.emit({ type: "WAITING_REQUESTED", runId: turn.requestId, waitingId, ...toolCall, version: 1, cards });
  run.end();
  if (session.parent) return;
  const eventType = needed.kind === "clarification" ? "waiting_for_clarification" : "waiting_for_authorization";
  const question = quotable(cards.map(({ title }) => title).join(" · "));
  services.inbox.raise(session, eventType, run.say("inbox.agentAsks", { session: quotable(session.title), question }));
}

function requestApprovals(run: Run, calls: { call: ToolCallPart; operation: Operation }[], requestedAt: string) {
  // The pages offer "View in tab" only for an id that begins like this.
  const waitingId = `tool-action:${run.services.surroundings.newId()}`;
  const cards = calls.map(({ call: { toolCallId }, operation }, index): WaitingCard => {
    // What was allowed is no longer what would be done. "Cancelled" would be said of the whole call.
    const earlier = run.transcript.partsOf("action-approval").filter((it) => it.toolCallId === toolCallId);
    for (const approval of earlier) run.transcript.changeApproval(approval, { toolExecutionStatus: "failed" });
    const id = earlier.length > 0 ? `${toolCallId}:${earlier.length + 1}` : toolCallId;
    const yeses = operation.yeses.map(({ actionId, label }, place) => {
      return { actionId, label, style: place === 0 ? ("primary" as const) : ("secondary" as const) };
    });
    const card = {
      id: `card_${id}`,
      index,
      totalCount: calls.length,
      kind: "approval" as const,
      title: operation.title,
      actions: [
        ...yeses.slice(0, 1),
        { actionId: REJECT, label: run.say("turn.reject"), style: "secondary" as const },
        ...yeses.slice(1),
      ],
      content: operation.targets,
    };
    run.store.offeredLeaves.save(run.turn, card.id, { cardId: card.id, yeses: operation.yeses });
    run.transcript.addApproval({
      type: "action-approval",
      partId: `${id}:approval`,
      cardId: card.id,
      toolCallId,
      waitingId,
      executionId: null,
      version: 1,
      preview: card,
      authorizationStatus: "pending",
      authorizationReported: false,
      decidedAt: null,
      requestedAt,
      toolExecutionStatus: "not_started",
      detailRef: null,
    });
    return card;
  });
  return { waitingId, cards };
}

/** Writes the user's answer into the transcript. The calls that it allows are then the loop's to run. */
export function resolveWaiting(
  run: Run,
  { waiting, request }: { waiting: WaitingRequest; request: ChatRequestMessage },
  previousTurnId: string,
) {
  const { waitingId, version, cards } = waiting;
  const answers = request.answers ?? [];
  const resolution = answers.some(saysSomething) ? "answered" : "skipped";
  const resolvedAt = run.services.surroundings.timestamp();
  const question = waiting.waitingKind === "clarification" ? run.transcript.openCalls()[0] : undefined;
  run.emit({
    type: "WAITING_RESOLVED",
    waitingId,
    ...(question && { toolCallId: question.toolCallId }),
    version,
    resolution,
    resolvedByRequestKind: `${waiting.waitingKind}_response`,
    resolvedAt,
    previousTurnId,
  });
  if (answers.some(({ isPasted }) => isPasted)) noteOutsideText(run);
  if (question)
    run.transcript.endCall(question, "succeeded", { ok: true, data: { waitingId, cards, resolution, answers } });

  for (const approval of run.transcript.partsOf("action-approval")) {
    if (approval.waitingId !== waitingId) continue;
    // A card without an answer counts as rejected.
    const answer = answers.find(({ cardId }) => cardId === approval.cardId);
    const shown = cards.find(({ id }) => id === approval.cardId);
    const chosen = shown?.actions?.find(({ actionId }) => actionId === answer?.actionId);
    const isAllowed = chosen !== undefined && chosen.actionId !== REJECT;
    const offered = run.store.offeredLeaves.ofSession(run.turn.sessionId).find((it) => it.cardId === approval.cardId);
    const leave = offered?.yeses.find(({ actionId }) => actionId === chosen?.actionId)?.leave;
    if (leave) noteLeave(leave, run);
    run.transcript.changeApproval(approval, {
      ...(chosen && { preview: { ...approval.preview, content: shown?.content, actions: [chosen] } }),
      authorizationStatus: isAllowed ? "allowed" : "rejected",
      authorizationReported: true,
      decidedAt: resolvedAt,
      toolExecutionStatus: isAllowed ? "running" : "not_started",
    });
  }
}

const saysSomething = ({ selectedOptionIds, freeText, actionId }: WaitingAnswer) =>
  Boolean(selectedOptionIds?.length || freeText?.trim() || actionId);
