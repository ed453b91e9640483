import { randomUUID } from "node:crypto";
import {
  answerFieldsFor,
  SCENARIO_WORDS,
  type TestAgentOptions,
  type TestWindow,
  usualAnswersTo,
} from "@korvane/agent-core/testing";
import {
  type AgentPortMessage,
  buildPlanReviewRequest,
  type ChatEventMessage,
  type ChatRequestMessage,
} from "@korvane/protocol";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import type { ChatRuntimeState } from "../state/ChatRuntimeState.ts";
import type { ChatRuntimeHandle } from "./ChatRuntimeHandle.ts";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";
import { startRealAgent } from "./realAgent.fixture.ts";

function listenTo(window?: TestWindow) {
  const transport = createPlayedTransport();
  window?.port.on("message", (message: unknown) => transport.deliver(message as AgentPortMessage));
  return { transport, registry: new ChatRuntimeRegistry(transport, { log: createRecordingLogger() }) };
}

/** A new chat whose requests are claimed and sent as the composer does it. */
async function openChat(options?: Partial<TestAgentOptions>) {
  const { agent, window } = await startRealAgent(options);
  const runtime = listenTo(window).registry.createDraftRuntime();
  const states: ChatRuntimeState[] = [];
  runtime.subscribe(({ state }) => states.push(state));
  const claim = () => ({ requestId: runtime.claimPendingRequest(`req_${randomUUID()}`) });
  const run = (input: string | null, fields?: Partial<ChatRequestMessage>) =>
    window.run(input, { ...claim(), ...fields });
  const answer = (asked: ChatEventMessage) => {
    const answers = usualAnswersTo(asked);
    runtime.dismissWaiting(stateOf(runtime).waitingId ?? "", answers);
    return run(null, { ...answerFieldsFor(asked), answers });
  };
  return { agent, window, runtime, states, claim, run, answer };
}

const stateOf = (runtime: ChatRuntimeHandle) => runtime.getSnapshot().state;

/** What a window makes of the session from its snapshot alone. */
async function reopened(window: TestWindow, sessionId: string) {
  const snapshot = await window.snapshot(sessionId);
  const runtime = listenTo().registry.getOrCreateSessionRuntime(sessionId);
  runtime.applySessionDetail(snapshot.detail, "session-reentry", snapshot);
  return stateOf(runtime);
}

/** What a window makes of it from the events that the agent sends again on request. */
async function replayed(window: TestWindow, sessionId: string, lastSeq: number) {
  const runtime = listenTo(window).registry.getOrCreateSessionRuntime(sessionId);
  window.port.postMessage({ type: "chat-subscribe", sessionId, afterSeq: 0 });
  await expect.poll(() => stateOf(runtime).control.lastSeq, { timeout: 10_000 }).toBe(lastSeq);
  return stateOf(runtime);
}

function standingOf({ control, runError, ...state }: ChatRuntimeState) {
  const { sessionTitle, sessionStatus, canSend, canStop, submitKind } = control;
  const { waitingId, waitingVersion, waitingCards, activeTurnId, failedTurnId, planReview, todoCard } = state;
  const error = runError && [runError.message, runError.errorCode, runError.suggestion];
  return {
    sessionTitle,
    sessionStatus,
    canSend,
    canStop,
    submitKind,
    waitingId,
    waitingVersion,
    waitingCards,
    activeTurnId,
    failedTurnId,
    planReview,
    todoCard,
    error,
  };
}

/** Without what only the asking window knows: its own clock, and the answers given in it. */
function shared({ execution, reasoningByStepId, resolvedWaitingAnswersById: _, ...state }: ChatRuntimeState) {
  return { ...state, execution: [execution.turnId, execution.status], steps: [...reasoningByStepId.keys()] };
}

test.each(SCENARIO_WORDS)("%s stands the same live, replayed and reopened", async (word) => {
  const { agent, window, runtime, run, answer } = await openChat();
  let last = await run(word);
  while (last.event.type === "WAITING_REQUESTED") {
    expect(stateOf(runtime)).toMatchObject({ waitingCards: last.event.cards, control: { sessionStatus: "waiting" } });
    expect(standingOf(await reopened(window, last.sessionId))).toEqual(standingOf(stateOf(runtime)));
    last = await answer(last);
  }
  const live = stateOf(runtime);
  expect(runtime.getSnapshot()).toMatchObject({ sessionId: last.sessionId, activeRequestId: null });
  expect(live.execution).toMatchObject({ turnId: last.turnId, status: word === "fail" ? "failed" : "settled" });
  expect(shared(await replayed(agent.openPort(2), last.sessionId, last.seq))).toEqual(shared(live));
  expect(standingOf(await reopened(window, last.sessionId))).toEqual(standingOf(live));
});

test.each([
  ["retry", ({ modelRetry }: ChatRuntimeState) => modelRetry?.retryNumber, [1]],
  ["compact", ({ contextCompaction }: ChatRuntimeState) => contextCompaction && "compacting", ["compacting"]],
  ["todo", ({ todoCard }: ChatRuntimeState) => todoCard?.currentTodoId, ["todo-1", "todo-2", "todo-3"]],
  ["break", ({ stream }: ChatRuntimeState) => stream.status === "disconnected" && "reconnecting", ["reconnecting"]],
])("%s shows its notice on the way, and none at the end", async (word, noticeOf, notices) => {
  const { run, states } = await openChat({ faults: "1" });
  await run(word);
  const shown = states.map((state) => noticeOf(state));
  expect([...new Set(shown.filter(Boolean))]).toEqual(notices);
  expect(shown.at(-1)).toBeFalsy();
});

test("a todo card doesn't come back in the next turn", async () => {
  const { window, run, runtime, states } = await openChat();
  const { sessionId } = await run("todo");
  states.length = 0;
  await run("ask", { sessionId });
  expect(states.filter(({ todoCard }) => todoCard)).toEqual([]);
  expect(standingOf(await reopened(window, sessionId))).toEqual(standingOf(stateOf(runtime)));
});

test.each(["gap", "epoch", "resync", "break"])("a turn completes in spite of %s", async (word) => {
  const { run, runtime } = await openChat({ faults: "1" });
  const { seq } = await run(word);
  expect(runtime.getSnapshot()).toMatchObject({
    activeRequestId: null,
    state: { control: { sessionStatus: "completed", lastSeq: seq }, execution: { status: "settled" } },
  });
});

test.each([false, true])("approvals keep their decisions, going on in a new turn: %s", async (continuesInNewTurn) => {
  const { run, answer, runtime } = await openChat({ continuesInNewTurn });
  const asked = await run("approve");
  const { turnId } = await answer(asked);
  const { actionApprovalsByPartId, finalizationsByTurnId, execution } = stateOf(runtime);
  expect([...actionApprovalsByPartId.values()]).toMatchObject([
    { authorizationStatus: "allowed", toolExecutionStatus: "succeeded" },
    { authorizationStatus: "rejected", toolExecutionStatus: "cancelled" },
  ]);
  expect([...finalizationsByTurnId.keys()]).toEqual([...new Set([asked.turnId, turnId])]);
  expect(execution).toMatchObject({ turnId, status: "settled" });
});

test("child sessions and files are listed", async () => {
  const { run, runtime } = await openChat();
  const { sessionId } = await run("agents");
  const { turnId } = await run("files", { sessionId });
  expect([...stateOf(runtime).subAgentStatuses.values()].map(({ status }) => status)).toEqual(["completed", "failed"]);
  expect(stateOf(runtime).liveArtifactsMap.get(`${turnId}:final`)).toHaveLength(8);
});

test("an approved plan runs under a request that no window claimed", async () => {
  const { window, run, runtime } = await openChat();
  const { sessionId, turnId } = await run("plan", { requestedMode: "plan" });
  const decision = buildPlanReviewRequest(sessionId, stateOf(runtime).planReview?.interaction.id ?? "", {
    action: "approve",
  });
  window.port.postMessage({ type: "chat-plan-review-resolve", ...decision });
  const done = await window.until("SESSION_RECOMMENDATION_READY");
  expect(stateOf(runtime)).toMatchObject({
    planReview: { state: "approved" },
    planTurnIds: new Set([turnId]),
    execution: { turnId: done.turnId, status: "settled" },
  });
});

test("a refusal and a failure can each be tried again", async () => {
  const { run, runtime } = await openChat({ faults: "1" });
  await expect(run("refuse")).rejects.toThrow("PLAYED_REFUSAL");
  expect(stateOf(runtime)).toMatchObject({
    control: { sessionStatus: "failed", canSend: true },
    execution: { status: "failed" },
  });
  const { sessionId } = await run("fail");
  await run(null, { sessionId, requestKind: "regenerate", regenerateFromTurnId: stateOf(runtime).failedTurnId ?? "" });
  expect(stateOf(runtime)).toMatchObject({
    control: { sessionStatus: "completed" },
    runError: null,
    pendingErrorCardRetry: null,
  });
});

test("a stop ends the request that it marked", async () => {
  const { window, claim, runtime } = await openChat({ speed: 1 });
  const { requestId, sessionId } = await window.send("slow", claim());
  runtime.markCancelRequested(requestId);
  window.port.postMessage({ type: "chat-cancel", requestId, sessionId });
  await window.until("TURN_FINALIZED");
  expect(runtime.getSnapshot()).toMatchObject({
    activeRequestId: null,
    cancelRequestedRequestId: null,
    state: { control: { sessionStatus: "interrupted" }, execution: { status: "cancelled" } },
  });
});

test("a question answered in another window closes with the next snapshot", async () => {
  const { agent, window, run, runtime } = await openChat();
  const asked = await run("ask");
  await agent.openPort(2).answer(asked);
  expect(stateOf(runtime).waitingId).not.toBeNull();
  const snapshot = await window.snapshot(asked.sessionId);
  runtime.applySessionDetail(snapshot.detail, "live-revalidation", snapshot);
  expect(stateOf(runtime)).toMatchObject({ waitingId: null, control: { sessionStatus: "completed", canSend: true } });
});
