import type { ChatEventMessage, ChatRunEventBody, ChatRunEventType, TodoCard } from "@korvane/protocol";
import {
  CHILD_SESSION_ID,
  makeApprovalCard,
  makeApprovalPart,
  makeArtifact,
  makeEnvelope,
  makePlanReview,
  makeQuestionCard,
  makeSessionDetail,
  makeWaitingRequest,
  recordedTurns,
  START_TIME,
  TURN_ID,
  TurnRecorder,
} from "@korvane/protocol/testing";
import { describe, expect, test } from "vitest";
import { type ChatRuntimeState, initialChatRuntimeState as initial } from "./ChatRuntimeState.ts";
import { type ChatRuntimeAction, chatRuntimeReducer } from "./chatRuntimeReducer.ts";
import { getExecutionElapsedMs, idleExecutionTimer, settleExecutionTimer } from "./executionTimer.ts";
import type { LoadedDetail, SessionStanding } from "./reconcileSessionDetail.ts";

const START = Date.parse(START_TIME);
const ended = { canSend: true, canStop: false, submitKind: "user_message" };
const todoCard: TodoCard = { listId: "list-1", goal: "Restock", status: "active", currentTodoId: null, items: [] };

const act = (state: ChatRuntimeState, action: ChatRuntimeAction, afterMs = 0) =>
  chatRuntimeReducer(state, action, START + afterMs);
/** Each envelope arrives at the time it bears. */
const fold = (envelopes: ChatEventMessage[], from = initial) =>
  envelopes.reduce((state, msg) => act(state, { type: "CHAT_EVENT", msg }, Date.parse(msg.timestamp) - START), from);
const hear = (state: ChatRuntimeState, body: ChatRunEventBody, fields?: Partial<ChatEventMessage>) =>
  fold([makeEnvelope(body, fields)], state);
const upTo = (type: ChatRunEventType, envelopes: ChatEventMessage[]) =>
  envelopes.slice(0, envelopes.findIndex(({ event }) => event.type === type) + 1);

const running = () => fold(new TurnRecorder().start().say("Orders rose").envelopes);
const asking = () => fold(upTo("WAITING_REQUESTED", recordedTurns.question()));

describe("whole turns", () => {
  test("a plain turn ends with its title, its file and the agent's own duration", () => {
    const envelopes = recordedTurns.plain();
    const state = fold(envelopes);
    expect(state).toMatchObject({
      control: { ...ended, sessionStatus: "completed", sessionTitle: "Last week's orders", lastSeq: envelopes.length },
      activeTurnId: null,
      agentPhase: "reasoning",
      execution: { turnId: TURN_ID, status: "settled", expanded: false, durationMs: 1600 },
      toolStatusesByCallId: new Map([["call-1", "completed"]]),
      finalizationsByTurnId: new Map([[TURN_ID, { finalAssistantMessageId: "turn-1:final", status: "completed" }]]),
    });
    expect([...state.reasoningByStepId.values()]).toMatchObject([{ status: "completed", durationMs: 200 }]);
    expect([...state.completedThinkingStepIds]).toEqual([...state.reasoningByStepId.keys()]);
    expect(state.liveArtifactsMap.get("turn-1:final")).toMatchObject([{ fileName: "orders.csv", status: "ready" }]);
  });

  test.each([
    ["plan", { planTurnIds: new Set([TURN_ID]), planReview: makePlanReview() }],
    ["stopped", { control: { sessionStatus: "interrupted" }, execution: { status: "cancelled" }, runError: null }],
    ["rough", { modelRetry: null, contextCompaction: null, stream: { status: "resumed", resumeAfterSeq: 5 } }],
    [
      "error",
      {
        control: { sessionStatus: "failed" },
        runError: { message: "The model is overloaded.", retryable: true, errorCode: "MODEL_ERROR" },
        failedTurnId: TURN_ID,
        execution: { status: "failed" },
      },
    ],
    [
      "childSession",
      {
        subAgentStatuses: new Map([
          [CHILD_SESSION_ID, { toolCallId: "call-1", title: "Read the reviews", status: "completed" }],
        ]),
      },
    ],
  ] as const)("%s", (name, expected) => {
    const state = fold(recordedTurns[name]());
    expect(state).toMatchObject(expected);
    expect(state).toMatchObject({ control: ended, activeTurnId: null, waitingId: null });
  });

  test("the time in which a question waited isn't counted", () => {
    const envelopes = recordedTurns.question();
    const answers = [{ cardId: "card-1", selectedOptionIds: ["us"] }];
    let state = asking();
    expect(state).toMatchObject({ waitingId: "waiting-1", waitingVersion: 1, waitingCards: [makeQuestionCard()] });
    expect(getExecutionElapsedMs(state.execution, START + 60_000)).toBe(300);

    state = act(
      act(state, { type: "DISMISS_WAITING", waitingId: "waiting-1", answers }),
      { type: "REQUEST_CLAIMED" },
      60_000,
    );
    expect(getExecutionElapsedMs(state.execution, START + 60_500)).toBe(800);
    for (const msg of envelopes.slice(4)) state = act(state, { type: "CHAT_EVENT", msg }, 62_000);
    expect(state).toMatchObject({
      execution: { status: "settled", durationMs: 2300 },
      resolvedWaitingToolCallIds: new Set(["call-1"]),
      resolvedWaitingAnswersById: new Map([["waiting-1", answers]]),
      resolvedWaitingCardsById: new Map([["waiting-1", [makeQuestionCard()]]]),
    });
  });

  test("an approval ends in its last version", () => {
    expect(fold(recordedTurns.approval()).actionApprovalsByPartId.get("approval-1")).toMatchObject({
      version: 3,
      authorizationStatus: "allowed",
      toolExecutionStatus: "succeeded",
    });
  });

  test("a piece of text changes the stream's position and nothing else", () => {
    const envelopes = recordedTurns.approval();
    const before = fold(upTo("TEXT_MESSAGE_CONTENT", envelopes), fold(recordedTurns.plan().slice(0, 1)));
    const after = hear(
      before,
      { type: "TEXT_MESSAGE_CONTENT", messageId: "m", delta: "x", content: "x" },
      { mode: "plan" },
    );
    const held = new Map(Object.entries(before));
    const changed = Object.entries(after).filter(([field, value]) => value !== held.get(field));
    expect(changed.map(([field]) => field)).toEqual(["control"]);
  });
});

describe("late and odd events", () => {
  const { runIds } = new TurnRecorder();
  const finished = { type: "RUN_FINISHED", ...runIds, content: "", provider: "p", model: "m" } as const;
  const started = { type: "RUN_STARTED", ...runIds, agentId: "a", provider: "p", model: "m" } as const;
  const finalized = {
    type: "TURN_FINALIZED",
    turnId: TURN_ID,
    status: "completed",
    endedAt: START_TIME,
    finalAssistantMessageId: "m",
  } as const;

  test("the end of a turn that is being retried, or isn't the timed one, is ignored as a whole", () => {
    const retrying = act(fold(recordedTurns.error()), { type: "REQUEST_CLAIMED" });
    expect(retrying).toMatchObject({ runError: null, pendingErrorCardRetry: { failedTurnId: TURN_ID } });
    expect(hear(retrying, finished)).toBe(retrying);
    expect(hear(retrying, finished, { turnId: "turn-2" }).pendingErrorCardRetry).toBeNull();

    const timingAnother = hear(retrying, started, { turnId: "turn-2" });
    expect(hear(timingAnother, { ...finalized, artifacts: [] })).toBe(timingAnother);
  });

  test("a late event is recorded but doesn't reopen the run, and a child's never lowers the position", () => {
    const done = fold(recordedTurns.plain());
    const callEnd = {
      type: "TOOL_CALL_END",
      toolCallId: "late",
      status: "failed",
      endedAt: "",
      durationMs: 1,
    } as const;
    const late = hear(done, callEnd, { seq: 3 });
    expect(late.control).toEqual({ ...done.control, lastSeq: 3 });
    expect(late.toolStatusesByCallId.get("late")).toBe("failed");
    expect(hear(done, { type: "CUSTOM", name: "SUB_AGENT_STATUS", value: null }).control).toEqual(done.control);
  });

  test("a run's start names the session, unless the name is blank or the agent has announced one", () => {
    const named = hear(initial, { ...started, sessionTitle: "First" });
    expect(hear(named, { ...started, sessionTitle: " " }).control.sessionTitle).toBe("First");
    const announced = hear(named, { type: "CUSTOM", name: "SESSION_TITLE_UPDATED", value: { title: " Better " } });
    expect(hear(announced, { ...started, sessionTitle: "Third" }).control.sessionTitle).toBe(" Better ");
  });

  test.each([
    ["MODEL_RETRY_STATUS", { attempt: 1, maxAttempts: 3 }],
    ["MODEL_RETRY_STATUS", { attempt: 3, maxAttempts: 2 }],
    ["plan-review-updated", { planReview: { ...makePlanReview(), document: undefined } }],
    ["plan-review-updated", {}],
    ["action-approval-updated", { approval: { ...makeApprovalPart(), version: 0 } }],
    ["SESSION_TITLE_UPDATED", { title: " " }],
    ["constructor", null],
  ])("%s with %j changes nothing", (name, value) => {
    const state = fold(recordedTurns.plan());
    expect(hear(state, { type: "CUSTOM", name, value }, { seq: state.control.lastSeq })).toEqual(state);
  });

  test("a model retry shows until the first output, and a compaction until its own end", () => {
    const retrying = hear(running(), {
      type: "CUSTOM",
      name: "MODEL_RETRY_STATUS",
      value: { attempt: 2, maxAttempts: 3 },
    });
    const think = (delta: string) => hear(retrying, { type: "REASONING_MESSAGE_CONTENT", messageId: "r", delta });
    expect(think("").modelRetry).toEqual({ turnId: TURN_ID, retryNumber: 1, maxRetries: 2 });
    expect(think("So").modelRetry).toBeNull();

    const [, compactionStart, compactionEnd] = recordedTurns.rough().map(({ event }) => event);
    if (compactionStart?.type !== "CONTEXT_COMPACTION_STARTED" || !compactionEnd) throw new Error("No compaction");
    const compacting = hear(running(), { ...compactionStart, attemptId: "attempt-2" });
    expect(hear(compacting, compactionEnd).contextCompaction).toMatchObject({ attemptId: "attempt-2" });
  });

  test("news of the connection changes only the stream's status, until the next run", () => {
    const state = act(fold(recordedTurns.plain()), { type: "REQUEST_CLAIMED" });
    const broken = hear(state, { type: "STREAM_DISCONNECTED", streamEpoch: "e", resumeAfterSeq: 7 });
    expect(broken).toEqual({ ...state, stream: { status: "disconnected", streamEpoch: "e", resumeAfterSeq: 7 } });
    const failed = hear(broken, { type: "STREAM_FAILED", reason: "cursor-expired" });
    expect(failed.stream).toEqual({ ...broken.stream, status: "failed" });
    expect(hear(failed, started).stream.status).toBe("connected");
  });

  test("the todo card follows snapshots and patches, and goes with the turn", () => {
    const patch = (value: unknown): ChatRunEventBody => ({
      type: "STATE_DELTA",
      runId: "run",
      delta: [{ op: "replace", path: "/todoCard", value }],
    });
    const shown = hear(initial, { type: "STATE_SNAPSHOT", runId: "run", snapshot: { status: "running", todoCard } });
    expect(shown).toMatchObject({ todoCard, todoCardTurnId: TURN_ID, execution: { status: "running" } });
    expect(hear(shown, { type: "STATE_SNAPSHOT", runId: "run", snapshot: { status: "running" } }).todoCard).toBe(
      todoCard,
    );
    expect(hear(shown, patch({ ...todoCard, goal: "Sell" })).todoCard?.goal).toBe("Sell");
    expect(hear(shown, patch("nonsense")).todoCard).toBe(todoCard);

    const done = hear(shown, { ...finalized, artifacts: [] });
    const reading = { detail: makeSessionDetail({ todoCard }), source: "live-revalidation", isCurrent: true } as const;
    expect(act(done, { type: "APPLY_SESSION_DETAIL", ...reading }).todoCard).toBeNull();
  });

  test("a file announced again keeps its place", () => {
    const [one, two] = [makeArtifact({ status: "generating" }), makeArtifact({ artifactId: "artifact-2" })];
    const state = hear(hear(running(), { ...finalized, artifacts: [one] }), {
      ...finalized,
      artifacts: [two, makeArtifact()],
    });
    expect(state.liveArtifactsMap.get("m")).toMatchObject([
      { artifactId: "artifact-1", status: "ready" },
      { artifactId: "artifact-2" },
    ]);
    expect(
      hear(running(), { ...finalized, finalAssistantMessageId: null, artifacts: [one] }).liveArtifactsMap.size,
    ).toBe(0);
  });
});

describe("waitings", () => {
  const ask = (cards = [makeQuestionCard()]) =>
    ({ type: "WAITING_REQUESTED", runId: "run", waitingId: "w", toolCallId: "call-1", cards }) as const;
  const dismiss = (state: ChatRuntimeState, waitingId = "w") =>
    act(state, { type: "DISMISS_WAITING", waitingId, answers: [{ cardId: "card-1", actionId: "reject" }] });

  test("answered approval cards are dropped whole in their turn, and asked anew in another", () => {
    const request = ask([makeApprovalCard()]);
    const answered = dismiss(hear(running(), request));
    expect(hear(answered, request)).toBe(answered);
    expect(hear(answered, request, { turnId: "turn-2" })).toMatchObject({
      waitingId: "w",
      activeTurnId: "turn-2",
      resolvedWaitingIds: new Set(),
      resolvedWaitingToolCallIds: new Set(),
      resolvedWaitingAnswersById: new Map(),
    });
  });

  test("an answered question stays closed, and dismissing another leaves the open one", () => {
    const open = hear(initial, ask());
    expect(open.execution).toMatchObject({ status: "running", elapsedMs: 0, hasPaused: true });
    expect(hear(dismiss(open), ask(), { seq: 9 })).toMatchObject({ waitingId: null, control: { lastSeq: 9 } });
    expect(dismiss(open, "other").waitingId).toBe("w");
  });
});

describe("what happens in this window", () => {
  const refusal = {
    type: "CHAT_ERROR",
    error: { message: "Away", retryable: true, errorCode: "AGENT_NOT_READY" },
  } as const;

  test("a refused request fails its run and stops its clock", () => {
    const refused = act(act(initial, { type: "REQUEST_CLAIMED" }), refusal, 250);
    expect(refused).toMatchObject({ runError: refusal.error, control: { ...ended, sessionStatus: "failed" } });
    expect(refused.execution.status).toBe("failed");
    expect(getExecutionElapsedMs(refused.execution, START + 60_000)).toBe(250);
    const done = fold(recordedTurns.plain());
    expect(act(done, refusal).execution).toBe(done.execution);
  });

  test("a stop while waiting keeps the time worked so far", () => {
    expect(act(asking(), { type: "LOCAL_REQUEST_INTERRUPTED" }, 60_000)).toMatchObject({
      control: { ...ended, sessionStatus: "interrupted" },
      waitingId: null,
      activeTurnId: null,
      execution: { status: "cancelled", durationMs: 300, settledAt: "2025-06-02T08:01:00.000Z" },
    });
  });

  test.each([
    [START_TIME, 5000],
    ["yesterday", 0],
    [null, null],
  ])("a timer never watched that started at %s settles at %s", (startedAt, durationMs) => {
    const timer = { ...idleExecutionTimer, startedAt };
    expect(settleExecutionTimer(timer, TURN_ID, "2025-06-02T08:00:05Z", "settled", 0).durationMs).toBe(durationMs);
  });
});

describe("session details", () => {
  const noError = { errorMessage: null, errorType: null, errorCode: null, errorSuggestion: null };
  const activeTurn = { turnId: TURN_ID, startedAt: START_TIME, ...noError };
  const busy = { status: "in_progress", canSend: false, canStop: true, submitKind: "none", activeTurn } as const;
  const waiting = { ...busy, status: "waiting", waiting: makeWaitingRequest() } as const;
  const usual = { type: "APPLY_SESSION_DETAIL", source: "live-revalidation", isCurrent: false } as const;
  const load = (state: ChatRuntimeState, fields: Partial<SessionStanding>, rest?: Partial<LoadedDetail>) =>
    act(state, { ...usual, detail: { ...makeSessionDetail(), ...fields }, ...rest }, 9000);

  test("are the truth before any event, and only fill gaps after one", () => {
    expect(load(act(initial, { type: "REQUEST_CLAIMED" }), {})).toMatchObject({
      control: { ...ended, sessionStatus: "completed", sessionTitle: "Last week's orders" },
      activeTurnId: null,
    });
    expect(load(running(), {})).toMatchObject({
      control: { sessionStatus: "in_progress", canSend: false, canStop: true, sessionTitle: "Last week's orders" },
      activeTurnId: TURN_ID,
    });
  });

  test("rename the session only when they are newer than its title", () => {
    const done = fold(recordedTurns.plain());
    expect(load(done, { title: "Old" }).control.sessionTitle).toBe("Last week's orders");
    expect(load(done, { title: "New", updatedAt: "2025-06-02T09:00:00Z" }).control.sessionTitle).toBe("New");
  });

  test("start the clock of a running turn at its real age, and leave one alone that ticks", () => {
    expect(getExecutionElapsedMs(load(initial, busy).execution, START + 10_000)).toBe(10_000);
    const live = running();
    expect(load(live, busy).execution).toBe(live.execution);
  });

  test("count what a retried turn had worked before, and its end says how long that was in all", () => {
    const workingSince = new Date(START - 60_000).toISOString();
    for (const state of [initial, running()]) {
      const retried = load(state, { ...busy, activeTurn: { ...activeTurn, workingSince } });
      expect(getExecutionElapsedMs(retried.execution, START + 10_000)).toBe(70_000);
    }
    const end = { turnId: TURN_ID, status: "completed", endedAt: START_TIME, finalAssistantMessageId: null } as const;
    const done = hear(running(), { type: "TURN_FINALIZED", ...end, durationMs: 71_000, artifacts: [] });
    expect(done.execution.durationMs).toBe(71_000);
  });

  test("open a waiting that was missed or is come back to, but never one that was answered", () => {
    const open = { waitingId: "waiting-1", control: { sessionStatus: "waiting" }, execution: { hasPaused: true } };
    const done = fold(recordedTurns.plain());
    expect(load(running(), waiting)).toMatchObject(open);
    expect(load(done, waiting, { source: "session-reentry" })).toMatchObject(open);
    expect(load(done, waiting)).toMatchObject({ waitingId: null, control: done.control, execution: done.execution });
    expect(load(fold(recordedTurns.question()), waiting, { source: "session-reentry" }).waitingId).toBeNull();
  });

  test("close a waiting that was answered elsewhere, unless they are older than it", () => {
    const state = asking();
    expect(load(state, busy, { isCurrent: false }).waitingId).toBe("waiting-1");
    const answered = load(state, busy, { isCurrent: true });
    expect(answered).toMatchObject({ waitingId: null, waitingCards: [], control: { sessionStatus: "in_progress" } });
    expect(load(answered, waiting).waitingId).toBeNull();
    expect(load(load(initial, waiting), {}, { isCurrent: true }).waitingId).toBeNull();
  });

  test("bring an error card back, except for a turn seen to complete, being retried or followed by another", () => {
    const failed = { status: "failed", activeTurn } as const;
    expect(load(initial, failed).runError).toStrictEqual({ message: "Unknown error", retryable: true, scope: "agent" });
    expect(load(fold(recordedTurns.plain()), failed).runError).toBeNull();
    expect(load(asking(), failed).runError).toBeNull();
    const retrying = act(load(initial, failed), { type: "REQUEST_CLAIMED" });
    expect(load(retrying, failed)).toBe(retrying);
  });
});
