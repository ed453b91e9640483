/*
 * Runs the played scenarios against a real agent in a temporary home and checks what a window
 * receives, what is stored and what survives a restart. Most tests send a scenario's word, answer
 * what it asks and then compare the envelopes with a snapshot. Several kill the agent or move its
 * folder and sign in again on the same data. The expected texts and numbers come from the
 * scenarios, so a change there has to be repeated here.
 */
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { buildPlanReviewRequest, type PlanReviewChoice, readCustomEvent } from "@korvane/protocol";
import { expect, test } from "vitest";
import {
  answerFieldsFor,
  answerIn,
  liveThread,
  SCENARIO_WORDS,
  storedThread,
  type TestWindow,
} from "../testing/index.ts";
import { companyFolderIn, freshHome, signedInAgent, storyOf } from "../testing/testAgent.fixture.ts";

/**
 * Other events, and custom ones that can't be read, become an empty array and so drop out of the
 * list.
 */
const customEvents = (window: TestWindow) =>
  window.envelopes.flatMap(({ event }) => (event.type === "CUSTOM" && readCustomEvent(event)) || []);

/**
 * "ask" and "approve" get an additional run with continuesInNewTurn set, because both stop for the
 * user.
 */
const cases = [
  ...SCENARIO_WORDS.map((word) => ({ word, continuesInNewTurn: false })),
  ...["ask", "approve"].map((word) => ({ word, continuesInNewTurn: true })),
];

test.each(cases)(
  "$word gives one thread live, replayed and after a restart (new turn: $continuesInNewTurn)",
  async ({ word, ...options }) => {
    const { agent, home, window } = await signedInAgent(options);
    let last = await window.run(word);
    // A scenario may ask more than once, so the loop answers until an event comes that isn't a
    // question.
    while (last.event.type === "WAITING_REQUESTED") last = await window.answer(last);
    const { sessionId, seq, sessionStatus } = last;
    const stored = await window.snapshot(sessionId);
    expect(sessionStatus).toBe(word === "fail" ? "failed" : "completed");
    // The sequence numbers must run from 1 without a gap or a repeat, since a window resumes by
    // the last number it has seen.
    expect(window.envelopes.map((envelope) => envelope.seq)).toEqual(
      Array.from({ length: seq }, (_, index) => index + 1),
    );
    // The thread built from live events has to equal the one built from stored messages, or a
    // reload would change what the user sees.
    expect(liveThread(window.envelopes)).toEqual(storedThread(stored.messages));

    const second = agent.openPort(2);
    // Starting after 0 asks for everything, so a second window must get exactly the envelopes that
    // the first got live.
    second.port.postMessage({ type: "chat-subscribe", sessionId, afterSeq: 0 });
    await second.snapshot(sessionId);
    expect(second.envelopes).toEqual(window.envelopes);

    agent.kill();
    // The same home under a new agent proves that the thread was on disk and not only in memory.
    // The tombstones are expected to be empty after the restart.
    const restarted = await (await signedInAgent({ home })).window.snapshot(sessionId);
    const { detail, messages, turns, subAgentSessions } = stored;
    expect(restarted).toMatchObject({ detail, messages, turns, subAgentSessions, presentationTombstones: [] });
  },
);

test("a plain run thinks, searches and answers, and then names the session", async () => {
  const { window } = await signedInAgent();
  const { sessionId, turnId, requestId } = await window.run("how are sales? Be brief.");
  // The order is fixed in full, so an additional or missing event fails the test. The title and
  // the recommendation come only after the turn is finalized.
  expect(storyOf(window.envelopes).split(" ")).toEqual([
    ...["RUN_STARTED", "STATE_SNAPSHOT", "REASONING_MESSAGE_START", "REASONING_MESSAGE_CONTENT"],
    ...["STATE_SNAPSHOT", "REASONING_MESSAGE_END", "TEXT_MESSAGE_START", "TEXT_MESSAGE_CONTENT"],
    ...["STATE_SNAPSHOT", "TEXT_MESSAGE_END", "TOOL_CALL_START", "TOOL_CALL_ARGS", "TOOL_CALL_END", "TOOL_CALL_RESULT"],
    ...["STATE_SNAPSHOT", "TEXT_MESSAGE_START", "TEXT_MESSAGE_CONTENT", "TEXT_MESSAGE_END"],
    ...["RUN_FINISHED", "TURN_FINALIZED", "SESSION_TITLE_UPDATED", "SESSION_RECOMMENDATION_READY"],
  ]);
  expect(window.envelopes.at(0)).toMatchObject({ canSend: false, canStop: true, submitKind: "none" });
  // Numbers count from 1 and two events follow TURN_FINALIZED, so its number is the count of
  // envelopes less 2.
  expect(await window.snapshot(sessionId)).toMatchObject({
    detail: { title: "How are sales", canSend: true, activeTurn: null },
    messages: [`msg_${requestId}`, `${turnId}:assistant`, `${turnId}:final`].map((messageId) => ({ messageId })),
    presentationTombstones: [{ turnId, terminalSeq: window.envelopes.length - 2 }],
  });
});

test("a question is answered after a kill, in its own turn, and only once", async () => {
  // Both agents read this variable through their clocks, so the test moves time by assigning to
  // it.
  let now = 0;
  const before = await signedInAgent({ clock: () => now });
  const asked = await before.window.run("ask");
  before.agent.kill();
  // An hour passes while the question is open and no agent runs. The duration of 0 expected below
  // shows that this wait isn't counted.
  now = 3_600_000;
  const { window } = await signedInAgent({ home: before.home, clock: () => now });

  // An open question keeps the session busy, so a new message is refused until it is answered.
  await expect(window.send("hello", { sessionId: asked.sessionId })).rejects.toThrow("SESSION_BUSY");
  // The wrong version is tried before the right answer, to show that a refused answer leaves the
  // question open.
  await expect(window.send(null, { ...answerFieldsFor(asked), waitingVersion: 2 })).rejects.toThrow("VERSION_MISMATCH");
  await window.answer(asked);
  // A second answer to the same question must not run the turn again.
  await expect(window.answer(asked)).rejects.toThrow("WAITING_CLOSED");
  const { messages, turns } = await window.snapshot(asked.sessionId);
  expect(turns).toMatchObject([{ turnId: asked.turnId, status: "completed", durationMs: 0 }]);
  expect(answerIn(storedThread(messages), asked.turnId)).toMatch(/Last 7 days.*Sales.*Nothing else/s);
});

test("questions without an answer are skipped, and an operation without one is not run", async () => {
  const { window } = await signedInAgent();
  // Null in both fields is an explicit skip of one card, while the empty list further down answers
  // nothing at all.
  await window.answer(await window.run("ask"), [{ cardId: "period", selectedOptionIds: null, freeText: null }]);
  expect(window.envelopes.map(({ event }) => event)).toContainEqual(expect.objectContaining({ resolution: "skipped" }));
  const { turnId } = await window.answer(await window.run("approve"), []);
  // Both budgets count in the total although neither was changed, so a missing answer acts as a
  // refusal.
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("I changed 0 of 2 budgets.");
  const { sessionId } = await window.run("hello");
  const { turnId: boardTurn } = await window.answer(await window.run("board", { sessionId }), []);
  expect(answerIn(liveThread(window.envelopes), boardTurn)?.trim()).toBe("The board was not published.");
});

test("each approval goes from pending to its outcome, and auto-execute asks for none", async () => {
  const { window } = await signedInAgent();
  const { sessionId, turnId } = await window.answer(await window.run("approve"));
  const steps = customEvents(window).flatMap(({ value }) =>
    "approval" in value
      ? `${value.approval.version} ${value.approval.authorizationStatus} ${value.approval.toolExecutionStatus}`
      : [],
  );
  // Two approvals run side by side, each through versions 1 to 3. The default answer allows one
  // and rejects the other, and the rejected one ends as cancelled without ever running.
  expect(steps.join(", ")).toBe(
    "1 pending not_started, 1 pending not_started, 2 allowed running, 2 rejected not_started, 3 allowed succeeded, 3 rejected cancelled",
  );
  const outcomesOf = async (turnId: string) => {
    const asked = { type: "chat-turn-action-executions-get", requestId: "q", sessionId, turnId } as const;
    return (await window.query(asked, "chat-turn-action-executions-result")).summary;
  };
  expect(await outcomesOf(turnId)).toMatchObject({ totalCount: 2, fullySucceededCount: 1, notExecutedCount: 1 });

  // From here the run has to end without a question, as nothing in the test answers one. Both
  // operations then succeed.
  await window.control("session", "update", { id: sessionId, authorizationPreference: "auto_execute" });
  expect(await outcomesOf((await window.run("approve", { sessionId })).turnId)).toMatchObject({
    fullySucceededCount: 2,
  });
});

test("an operation on forty listings succeeds in part, and each that fails has its reason", async () => {
  const { window } = await signedInAgent();
  const { sessionId, turnId } = await window.answer(await window.run("approve listings"));
  const asked = { type: "chat-turn-action-executions-get", requestId: "q", sessionId, turnId } as const;
  const failed = { executionStatus: "failed", failureReason: expect.any(String) };
  // Places 3, 17 and 32 belong to SKU-1004, SKU-1018 and SKU-1033, which the played tool refuses.
  const contentList = Array.from({ length: 40 }, (_, place) =>
    [3, 17, 32].includes(place) ? failed : { executionStatus: "completed" },
  );
  // Forty listings still make one operation, so the total is 1 and the single outcomes lie in its
  // content list.
  expect(await window.query(asked, "chat-turn-action-executions-result")).toMatchObject({
    summary: { totalCount: 1, partiallySucceededCount: 1 },
    data: [{ executionStatus: "partial_completed", contentList }],
  });
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("I changed 37 of 40 prices.");
});

test("the answer is in the chosen response language, whatever the interface speaks", async () => {
  const { window } = await signedInAgent();
  const answered = [];
  for (const language of ["zh", "en", "auto"] as const) {
    await window.control("personalization", "update", { field: "language", value: language });
    // The interface is set to the other language for "zh" and "en", so an answer that followed it
    // would fail. For "auto" the interface is English too.
    await window.control("preference", "update", { uiLocale: language === "en" ? "zh-Hans" : "en" });
    const { sessionId, turnId } = await window.run("todo");
    answered.push(answerIn(storedThread((await window.snapshot(sessionId)).messages), turnId));
  }
  const english = "All three steps are done.";
  expect(answered).toEqual(["三个步骤都已完成。", english, english]);
});

test("a plan is revised, edited, approved once, superseded and dismissed", async () => {
  const { window } = await signedInAgent();
  const { sessionId } = await window.run("prepare the sale", { requestedMode: "plan" });
  // Reads the review afresh on each call, because its id and state change with every plan and
  // decision.
  const review = async () => (await window.snapshot(sessionId)).detail.planReview;
  // Building a decision is kept apart from sending it, so the same approval can be sent twice with
  // the same key.
  const decision = async (choice: PlanReviewChoice) => ({
    type: "chat-plan-review-resolve" as const,
    ...buildPlanReviewRequest(sessionId, (await review())?.interaction.id ?? "", choice),
  });
  const decide = async (asked: Awaited<ReturnType<typeof decision>>) =>
    window.query(asked, "chat-plan-review-resolve-result");
  const planPath = (await review())?.document?.filePath ?? "";

  await decide(await decision({ action: "feedback", text: "Add a newsletter" }));
  await window.until("SESSION_RECOMMENDATION_READY");
  // The feedback has to end up in the plan's file itself, after the original heading.
  expect(readFileSync(planPath, "utf8")).toMatch(/^# Prepare the autumn sale.*Add a newsletter\n$/s);

  // The user edits the file outside the agent. The answer to the approved turn must contain this
  // text and not the plan as first written.
  writeFileSync(planPath, "# My own plan\n");
  // Switched before the approval, so that the message sent in the user's name comes out in
  // Chinese.
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  const approval = await decision({ action: "approve" });
  await decide(approval);
  const { requestId, turnId } = await window.until("SESSION_RECOMMENDATION_READY");
  // Repeating the approval with its own key is accepted and adds no turn, as the three modes below
  // show. Another key counts as a new decision and comes too late.
  await decide(approval);
  await expect(decide({ ...approval, idempotencyKey: "another" })).rejects.toThrow("PLAN_REVIEW_CLOSED");
  const { messages, turns } = await window.snapshot(sessionId);
  // The request and the user's message both take their id from the approval's key, which ties the
  // new turn to the decision.
  expect([requestId, messages.at(-2)?.messageId]).toEqual(Array(2).fill(`plan-review:${approval.idempotencyKey}`));
  expect(messages.at(-2)?.parts).toMatchObject([{ text: "是，实施此计划" }]);
  // The first plan and its revision are turns in plan mode; approving starts the third in default
  // mode.
  expect(turns.map(({ mode }) => mode)).toEqual(["plan", "plan", "default"]);
  expect(answerIn(storedThread(messages), turnId)).toContain("My own plan");

  await window.run("plan", { sessionId });
  // A second plan while the first still awaits a decision supersedes it, which gives the
  // "superseded" among the states below.
  await window.run("plan", { sessionId });
  const newest = await review();
  await decide(await decision({ action: "dismiss" }));
  // By this, the tab of an earlier plan knows after a restart that the document isn't its own.
  expect(await review()).toMatchObject({ sourceMessageId: newest?.sourceMessageId, state: "dismissed" });
  const states = customEvents(window).flatMap(({ value }) =>
    "planReview" in value ? (value.planReview?.state ?? "none") : [],
  );
  // The first four states belong to the plan that was revised and approved, the next two to the
  // superseded one and the last two to the dismissed one.
  expect(states.join(" ")).toBe(
    "awaiting_decision revising awaiting_decision approved awaiting_decision superseded awaiting_decision none",
  );
});

test("a turn's files are its artifacts, and are still found when the folder has moved", async () => {
  const before = await signedInAgent();
  const { sessionId } = await before.window.run("files");
  // The second run writes the same eight names, and eight artifacts are expected below, not
  // sixteen.
  await before.window.run("files", { sessionId });
  await before.agent.ask("unloadContext");
  const home = freshHome();
  cpSync(companyFolderIn(before.home), companyFolderIn(home), { recursive: true });
  // With the old folder gone, a path that still pointed there would fail the check for existing
  // files.
  rmSync(companyFolderIn(before.home), { recursive: true });

  const { window } = await signedInAgent({ home });
  const { artifacts } = await window.query({ type: "chat-context-strip-get", sessionId }, "chat-context-strip-result");
  expect(artifacts.map(({ filePath }) => existsSync(filePath ?? ""))).toEqual(Array(8).fill(true));
  const snapshot = await window.snapshot(sessionId);
  expect(snapshot.messages.at(-1)?.metadata).toEqual({ turnArtifacts: artifacts });
  // The old home may not appear anywhere in the snapshot, which also covers paths inside messages.
  expect(JSON.stringify(snapshot)).not.toContain(before.home);
});

test("child sessions report their progress, are read-only and unlisted, and go with their parent", async () => {
  const { window } = await signedInAgent();
  const { sessionId } = await window.run("agents");
  const children = (await window.snapshot(sessionId)).subAgentSessions ?? [];
  const progressOf = (id: string) =>
    customEvents(window).flatMap(({ value }) =>
      "subSessionId" in value && value.subSessionId === id ? value.status : [],
    );
  // Sorted because the order of the children doesn't matter here. One child completes and the
  // other fails, while both pass through the same first states.
  expect(children.map((child) => progressOf(child.sessionId).join(" ")).sort()).toEqual([
    "pending in_progress completed",
    "pending in_progress failed",
  ]);
  const childId = children[0]?.sessionId ?? "";
  await expect(window.send("hello", { sessionId: childId })).rejects.toThrow("SESSION_READONLY");
  const { items } = await window.query({ type: "chat-session-list-get", requestId: "q" }, "chat-session-list-result");
  // The list holds the parent alone, so a child can only be reached through it.
  expect(items).toMatchObject([{ sessionId }]);

  await window.query({ type: "chat-session-delete", sessionId }, "chat-session-delete-result");
  // Only the parent was deleted, yet the child must be unknown as well.
  await expect(window.snapshot(childId)).rejects.toThrow("SESSION_NOT_FOUND: Unknown session: ");
});

test("a failed turn keeps its error until a retry takes its place", async () => {
  const { window } = await signedInAgent();
  // The message gets an id of its own here, by which it can be recognized after the retry.
  const failed = await window.run("fail", { clientMessageId: "mine" });
  const { sessionId } = failed;
  expect((await window.snapshot(sessionId)).detail.activeTurn).toMatchObject({ errorCode: "MODEL_REQUEST_FAILED" });
  // No text is sent, since a retry reuses the message of the failed turn.
  const { turnId } = await window.run(null, {
    sessionId,
    requestKind: "regenerate",
    regenerateFromTurnId: failed.turnId,
  });
  // The retry replaces the failed turn instead of following it: one turn is left, and the user's
  // message keeps its id but now belongs to the new turn.
  expect(await window.snapshot(sessionId)).toMatchObject({
    detail: { status: "completed", activeTurn: null },
    turns: [{ turnId }],
    messages: [{ messageId: "mine", turnId }, { messageId: `${turnId}:final` }],
  });
});

test.each([
  ["retry", /^RUN_STARTED MODEL_RETRY_STATUS STATE_SNAPSHOT TEXT/],
  ["compact", /^RUN_STARTED CONTEXT_COMPACTION_STARTED CONTEXT_COMPACTION_FINISHED STATE_SNAPSHOT TEXT/],
  ["todo", /TOOL_CALL_ARGS STATE_SNAPSHOT TOOL_CALL_END(.*TOOL_CALL_ARGS STATE_DELTA){3}/],
])("%s shows its progress", async (word, story) => {
  const { window } = await signedInAgent();
  await window.run(word);
  expect(storyOf(window.envelopes)).toMatch(story);
});
