/*
 * Scripts complete chat turns with TurnRecorder, one function for each course a turn can take, and
 * returns their envelopes. The ids and cards come from the builders, so what a turn mentions
 * matches the records that tests make there. Each function has its own recorder and thus starts
 * again at the same number and time, which makes two calls give equal envelopes.
 */
import {
  makeApprovalPart,
  makeArtifact,
  makePlanReview,
  makeQuestionCard,
  SESSION_ID,
  START_TIME,
  TURN_ID,
} from "./builders.ts";
import { TurnRecorder } from "./TurnRecorder.ts";

/**
 * The second run of a turn that waited: the answer comes as a request of its own, so the run id
 * changes while the turn id stays.
 */
const ANSWER_REQUEST_ID = "req_waiting_1748851260000";
export const CHILD_SESSION_ID = "session-child-1";

/** Whole turns as the agent streams them, fresh on each call. Cut one short to get a session in mid-run or waiting. */
export const recordedTurns = { plain, question, approval, plan, childSession, error, stopped, rough };

/**
 * The turns are function declarations because recordedTurns names them above their definition;
 * constants would not be set yet at that point.
 */
function plain() {
  // Kept in a variable because the next event needs the run id, which a single chain couldn't
  // reach.
  const turn = new TurnRecorder().start();
  return turn
    .emit({ type: "STATE_SNAPSHOT", runId: turn.runIds.runId, snapshot: { status: "running", phase: "reasoning" } })
    .think("Compare last week with the week before.")
    .callTool("call-1", "web_search", { query: "garden hose demand June" })
    .endTool("call-1", { ok: true, data: { results: [] } })
    .finish("Orders rose by 12%.", [makeArtifact()])
    .custom({ name: "SESSION_TITLE_UPDATED", value: { title: "Last week's orders" } })
    .emit({
      type: "SESSION_RECOMMENDATION_READY",
      recommendations: [
        { prompt: "Break it down by product", icon_key: "ChartBar" },
        { prompt: "Compare with last year", icon_key: "Scales" },
        { prompt: "Report this every Monday", icon_key: "CalendarDots" },
      ],
    }).envelopes;
}

/**
 * The tool call stays open across the wait and ends only in the second run. The first four
 * envelopes, up to WAITING_REQUESTED, give a session that is still waiting.
 */
function question() {
  const asked = { waitingId: "waiting-1", cards: [makeQuestionCard()] };
  const answers = [{ cardId: "card-1", selectedOptionIds: ["us"] }];
  return new TurnRecorder()
    .start()
    .callTool("call-1", "request_user_waiting", asked)
    .wait(asked.waitingId, asked.cards, "call-1")
    .start({ requestId: ANSWER_REQUEST_ID })
    .resolve(asked.waitingId, "clarification_response")
    .endTool("call-1", { ok: true, data: { ...asked, resolution: "answered", answers } })
    .finish("Orders in the United States rose by 9%.").envelopes;
}

/**
 * One approval shown three times with a rising version: 1 pending, 2 allowed, 3 executed. The
 * first comes before the wait, the second after the answer and the third after the tool's result.
 */
function approval() {
  const pending = makeApprovalPart();
  const allowed = makeApprovalPart({
    version: 2,
    authorizationStatus: "allowed",
    authorizationReported: true,
    decidedAt: START_TIME,
  });
  const executionId = "execution-1";
  const detailRef = { sessionId: SESSION_ID, turnId: TURN_ID, executionId };
  // version comes after the spread, or the 2 of the allowed part would win.
  const done = makeApprovalPart({ ...allowed, version: 3, toolExecutionStatus: "succeeded", executionId, detailRef });
  return new TurnRecorder()
    .start()
    .callTool("call-1", "tool_action", { campaign: "campaign-7", dailyBudget: 35 })
    .custom({ name: "action-approval-updated", value: { approval: pending } })
    .wait(pending.waitingId, [pending.preview])
    .start({ requestId: ANSWER_REQUEST_ID })
    .resolve(pending.waitingId, "approval_response")
    .custom({ name: "action-approval-updated", value: { approval: allowed } })
    .endTool("call-1", { ok: true, data: { executionId } })
    .custom({ name: "action-approval-updated", value: { approval: done } })
    .finish("The daily budget is now 35.").envelopes;
}

/**
 * The mode is kept with the run, so all envelopes say "plan", the review after the end included.
 * The review comes last because it refers to the final message, which finish streams.
 */
function plan() {
  return new TurnRecorder()
    .start({ mode: "plan" })
    .finish("<proposed_plan>\n# Restock for summer\n\n1. Count the stock.\n2. Order what is short.\n</proposed_plan>")
    .custom({ name: "plan-review-updated", value: { planReview: makePlanReview() } }).envelopes;
}

/**
 * The parent's stream only: the child session shows up as status events and in the tool's result,
 * tied to the spawning call by toolCallId.
 */
function childSession() {
  const child = { subSessionId: CHILD_SESSION_ID, toolCallId: "call-1", title: "Read the reviews" };
  return new TurnRecorder()
    .start()
    .callTool("call-1", "spawn_agent", { description: child.title })
    .custom({ name: "SUB_AGENT_STATUS", value: { ...child, status: "pending" } })
    .custom({ name: "SUB_AGENT_STATUS", value: { ...child, status: "in_progress" } })
    .custom({ name: "SUB_AGENT_STATUS", value: { ...child, status: "completed" } })
    .endTool("call-1", { ok: true, sessionId: CHILD_SESSION_ID, data: { summary: "Buyers praise the fittings." } })
    .finish("The reviews are good.").envelopes;
}

function error() {
  return new TurnRecorder().start().think("Look at the orders.").fail("The model is overloaded.").envelopes;
}

/**
 * The text streams under the final message's id, but the interrupted turn closes with no final
 * message.
 */
function stopped() {
  return new TurnRecorder().start().say("Orders rose").cancel().envelopes;
}

/** A turn that completes in spite of a model retry, a compaction and a break in the stream. */
function rough() {
  const turn = new TurnRecorder().start();
  // startedAt is read here, with one envelope written, so it is 100 ms after the start and equals
  // the time of the next event. The finish reads the time again one envelope later, at 200 ms,
  // which gives the duration of 100.
  const compaction = {
    ...turn.runIds,
    attemptId: "attempt-1",
    triggerReason: "overflow",
    startedAt: turn.now,
  } as const;
  turn
    .emit({ type: "CONTEXT_COMPACTION_STARTED", ...compaction })
    .emit({
      type: "CONTEXT_COMPACTION_FINISHED",
      ...compaction,
      status: "succeeded",
      endedAt: turn.now,
      durationMs: 100,
    })
    .custom({ name: "MODEL_RETRY_STATUS", value: { attempt: 2, maxAttempts: 3 } })
    .emit({
      type: "STATE_DELTA",
      runId: turn.runIds.runId,
      delta: [{ op: "replace", path: "/todoCard", value: null }],
    });
  // Five envelopes so far. The count equals the last seq only while all of them are numbered, so
  // it has to be taken before the disconnect, and no stream control event may come earlier.
  const lastSeq = turn.envelopes.length;
  return turn
    .emit({ type: "STREAM_DISCONNECTED", streamEpoch: turn.streamEpoch, resumeAfterSeq: lastSeq })
    .emit({ type: "STREAM_RESUMED", streamEpoch: turn.streamEpoch, recovery: "replay", baselineSeq: lastSeq })
    .finish("Orders rose by 12%.").envelopes;
}
