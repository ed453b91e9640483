import {
  answerFieldsFor,
  chatRequest,
  isLastWord,
  liveThread,
  SCENARIO_WORDS,
  storedThread,
  usualAnswersTo,
} from "@korvane/agent-core/testing";
import {
  buildPlanReviewRequest,
  type ChatEventMessage,
  type ChatRequestMessage,
  ChatSnapshotResult,
  checked,
  planReviewRequestId,
} from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

const envelopes = ({ page }: Korvane): Promise<ChatEventMessage[]> => page.heard("agentAPI.chat.onEvent");

async function snapshot({ page }: Korvane, sessionId: string, range = {}): Promise<ChatSnapshotResult> {
  return checked(ChatSnapshotResult, await page.call("agentAPI.chat.getSnapshot", sessionId, range));
}

/** Waits for the window's port, and starts to listen on it. */
async function connect(app: Korvane): Promise<Korvane> {
  await expect
    .poll(() => app.page.call("agentAPI.getPortHealth"), { timeout: 30_000 })
    .toMatchObject({ connected: true });
  await envelopes(app);
  return app;
}

const launch = async (speed: string) =>
  connect(await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: speed } }));

function until(app: Korvane, matches: (envelope: ChatEventMessage) => boolean): Promise<ChatEventMessage> {
  return vi.waitUntil(async () => (await envelopes(app)).find(matches), { timeout: 30_000, interval: 100 });
}

const lastWordOf = (app: Korvane, requestId: string) =>
  until(app, (envelope) => envelope.requestId === requestId && isLastWord(envelope));

async function run(app: Korvane, request: ChatRequestMessage): Promise<ChatEventMessage> {
  await app.page.call("agentAPI.chat.request", request);
  return lastWordOf(app, request.requestId);
}

const answer = (app: Korvane, asked: ChatEventMessage) =>
  run(app, chatRequest(null, { ...answerFieldsFor(asked), answers: usualAnswersTo(asked) }));

/** Types the word and does what its cards ask: answers them, or edits the plan and approves it. */
async function play(app: Korvane, word: string): Promise<string> {
  let end = await run(app, chatRequest(word));
  const { sessionId } = end;
  while (end.event.type === "WAITING_REQUESTED") end = await answer(app, end);
  const { planReview } = (await snapshot(app, sessionId)).detail;
  if (planReview) {
    const decision = buildPlanReviewRequest(sessionId, planReview.interaction.id, { action: "approve" });
    await app.page.call("desktopAPI.plan.write", sessionId, "# Edited in the tab\n");
    await app.page.call("agentAPI.chat.resolvePlanReview", decision);
    await lastWordOf(app, planReviewRequestId(decision.idempotencyKey));
  }
  return sessionId;
}

test("every scenario gives the same thread live, after a reload and after a restart", async () => {
  const app = await launch("0.02");
  const sessionIds = await Promise.all(SCENARIO_WORDS.map((word) => play(app, word)));
  const shownBy = async (shown: Korvane) => {
    const snapshots = await Promise.all(sessionIds.map((sessionId) => snapshot(shown, sessionId)));
    return snapshots.map(({ detail, messages, turns, subAgentSessions }) => ({
      detail,
      messages,
      turns,
      subAgentSessions,
    }));
  };
  const heard = await envelopes(app);
  const stored = await shownBy(app);
  const live = sessionIds.map((id) => liveThread(heard.filter(({ sessionId }) => sessionId === id)));
  expect(live).toEqual(stored.map(({ messages }) => storedThread(messages)));
  expect(stored.map(({ detail }) => detail.status)).toEqual(
    SCENARIO_WORDS.map((word) => (word === "fail" ? "failed" : "completed")),
  );
  expect(JSON.stringify(live[SCENARIO_WORDS.indexOf("plan")])).toContain("Edited in the tab");

  await app.page.reload();
  expect(await shownBy(await connect(app))).toEqual(stored);
  const restarted = await connect(await app.restart());
  expect(await shownBy(restarted)).toEqual(stored);

  // Two questions about one session at once get each their own answer.
  const planId = sessionIds[SCENARIO_WORDS.indexOf("plan")] ?? "";
  const ranges = await Promise.all([snapshot(restarted, planId), snapshot(restarted, planId, { turnLimit: 1 })]);
  expect(ranges.map(({ turns }) => turns.length)).toEqual([2, 1]);
  expect(reportedCodes(restarted)).toEqual([]);
}, 150_000);

test("a reload in mid-answer misses and repeats nothing, and an approval waits through a restart", async () => {
  const app = await launch("1");
  const asked = await run(app, chatRequest("approve"));
  const slow = chatRequest("slow");
  await app.page.call("agentAPI.chat.request", slow);
  const { sessionId } = await until(app, ({ requestId, seq }) => requestId === slow.requestId && seq > 5);

  await app.page.reload();
  const { streamEpoch, atSeq, messages } = await snapshot(await connect(app), sessionId);
  await app.page.call("agentAPI.chat.subscribe", sessionId, { streamEpoch, afterSeq: atSeq });
  await until(app, ({ seq }) => seq > atSeq + 20);
  await app.page.call("agentAPI.chat.cancel", { type: "chat-cancel", requestId: slow.requestId, sessionId });
  await lastWordOf(app, slow.requestId);
  const seen = liveThread(await envelopes(app), storedThread(messages));

  const restarted = await connect(await app.restart());
  expect(storedThread((await snapshot(restarted, sessionId)).messages)).toEqual(seen);
  const { turnId } = await answer(restarted, asked);
  expect(
    await restarted.page.call("agentAPI.chat.getTurnActionExecutions", { sessionId: asked.sessionId, turnId }),
  ).toMatchObject({
    turnId: asked.turnId,
    summary: { totalCount: 2, fullySucceededCount: 1, notExecutedCount: 1 },
  });
}, 150_000);
