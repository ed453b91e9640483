/*
 * Checks the bridge between the page, the main process and the agent while things go wrong around
 * it: reloads, lost ports, company switches, and an agent that is frozen or killed. Requests
 * mostly go through the page's own API, and events and refusals are read from what the page has
 * heard. The agent's process id, taken from its context state, lets a test stop, wake or kill it
 * with signals at a chosen moment. A call that can't finish while the agent is frozen is started
 * without waiting, and awaited after the signal that frees it.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { answerFieldsFor, chatRequest, usualAnswersTo } from "@korvane/agent-core/testing";
import type { ChatEventMessage, ChatSnapshotResult } from "@korvane/protocol";
import { makeChatRequest } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import type { AgentProcessState } from "#shared/agent/agentStates.ts";
import { patiently, run } from "./chatInWindow.ts";
import { ASSISTANT, sendFromComposer } from "./composerInWindow.ts";
import { ANN, ANN_AT_BETA, expectEverybodyOn, WANG } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { loadableAddressOf, messageFromFrame } from "./previewFrames.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const chatEvents = ({ page }: Korvane): Promise<ChatEventMessage[]> => page.heard("agentAPI.chat.onEvent");
const sessions = async ({ page }: Korvane) => (await page.call("agentAPI.chat.getSessionList")).items;

const launch = shareKorvane({ signIn: true });

async function launchConnected(): Promise<Korvane> {
  const app = await launch();
  await expect.poll(() => app.page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
  // The result isn't needed. The call is made so that the page has been asked for these events
  // before a request sets any off.
  await chatEvents(app);
  return app;
}

async function untilEvent(app: Korvane, type: string): Promise<ChatEventMessage> {
  // Gives the first event of this type among all that were heard. A later one of the same type in
  // the same test wouldn't be found.
  const find = async () => (await chatEvents(app)).find(({ event }) => event.type === type);
  await expect.poll(find).toBeDefined();
  return (await find()) as ChatEventMessage;
}

test("a page chats, answers a question and finds the session in its list", async () => {
  const app = await launchConnected();
  await app.page.call("agentAPI.chat.request", chatRequest("ask"));
  const question = await untilEvent(app, "WAITING_REQUESTED");
  const { sessionId, turnId } = question;
  // An answer has no text of its own. It is tied to the question by the fields taken from it, and
  // has a request id of its own.
  const answer = chatRequest(null, { ...answerFieldsFor(question), answers: usualAnswersTo(question) });
  await app.page.call("agentAPI.chat.request", answer);
  // The id is the answer's but the turn is the question's: answering goes on with the waiting turn
  // and doesn't begin another.
  expect(await untilEvent(app, "TURN_FINALIZED")).toMatchObject({ requestId: answer.requestId, turnId });
  expect(await sessions(app)).toMatchObject([{ sessionId, status: "completed" }]);
});

test("after a reload in mid-stream the events go on without a gap", async () => {
  const app = await launchConnected();
  const request = chatRequest("slow");
  await app.page.call("agentAPI.chat.request", request);
  const { sessionId } = await untilEvent(app, "TEXT_MESSAGE_CONTENT");
  await app.page.reload();

  // Asked again because the reload has begun the page anew, and before the subscription, so that
  // its first event is heard.
  await chatEvents(app);
  const { streamEpoch, atSeq }: ChatSnapshotResult = await app.page.call("agentAPI.chat.getSnapshot", sessionId);
  // The snapshot covers what came up to atSeq, and the subscription starts right behind it. The
  // epoch says which stream that number belongs to.
  await app.page.call("agentAPI.chat.subscribe", sessionId, { streamEpoch, afterSeq: atSeq });
  // Counted from the snapshot: with atSeq 40, the events 41 to 50 give 1 to 10. A lost event or
  // one sent twice would break the row.
  const firstTen = async () => (await chatEvents(app)).slice(0, 10).map(({ seq }) => seq - atSeq);
  await expect.poll(firstTen).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10]);
  // The slow run is still going, so it is ended here and not left to the next test.
  await app.page.call("agentAPI.chat.cancel", { type: "chat-cancel", requestId: request.requestId, sessionId });
  await untilEvent(app, "RUN_CANCELLED");
});

test("what waited for a port fails with its code at a company switch, and reaches no agent", async () => {
  const app = await launchConnected();
  // Three deliveries are dropped, so the reloaded page is still without a port when it makes its
  // requests.
  for (let delivery = 0; delivery < 3; delivery++) await app.test.loseNext("agent:renderer-port");
  await app.page.reload();

  // All of it runs in one call inside the page, so that no port can arrive between separate calls
  // from the test.
  const outcome = await app.page.evaluate(async (request) => {
    const { agentAPI, authAPI } = window;
    const refusal = new Promise((resolve) => agentAPI.chat.onError(({ error }) => resolve(error.code)));
    agentAPI.chat.request(request);
    const control = agentAPI.control({ resource: "memory", action: "getFlags", params: {} }).catch(({ code }) => code);
    // Read before the switch, to prove that both requests were really waiting and not already
    // sent.
    const { connected } = agentAPI.getPortHealth();
    await authAPI.switchCompany({ companyId: "c2" });
    return { connected, control: await control, chat: await refusal };
  }, chatRequest("For Acme only"));

  expect(outcome).toEqual({ connected: false, control: "AGENT_NOT_READY", chat: "AGENT_NOT_READY" });
  await expect.poll(() => app.page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
  // Read after the switch: the request meant for the former company hasn't become a session in the
  // new one.
  expect(await sessions(app)).toEqual([]);
});

test("what a hung agent never read ends when it is killed, and can be sent again", async () => {
  const app = await launchConnected();
  await app.page.call("agentAPI.chat.request", chatRequest("hello"));
  const { sessionId, turnId } = await untilEvent(app, "TURN_FINALIZED");
  // A title of nothing but a space is refused, and so is a feedback reason of 65 characters. Both
  // calls name a real session, so it is the value that is at fault.
  await expect(app.page.call("agentAPI.chat.updateSessionTitle", sessionId, " ")).rejects.toThrow("INVALID_REQUEST");
  await expect(
    app.page.call("agentAPI.chat.submitFeedback", sessionId, turnId, "down", ["x".repeat(65)]),
  ).rejects.toThrow("INVALID_REQUEST");

  const before = await sessions(app);
  const { pid } = await app.page.call("agentAPI.getContextState");
  // A stopped process is still there but reads nothing, so what is sent to it now stays unread.
  process.kill(pid, "SIGSTOP");
  const unread = chatRequest("hello again", { sessionId });
  // Not awaited yet, since it can't settle before the agent is killed below.
  const outcome = app.page.evaluate(async (request) => {
    const { chat } = window.agentAPI;
    const refusal = new Promise((resolve) => chat.onError(({ error }) => resolve(error)));
    chat.request(request);
    const open = chat.getSessionList().catch(({ code }) => code);
    // Tells the test that both requests have gone out. Killing the agent before that would try
    // another case.
    document.body.dataset.asked = "";
    // The last list is asked for after the refusal, while no agent is ready, and has to fail with
    // the same code instead of hanging.
    return { refusal: await refusal, open: await open, dropped: await chat.getSessionList().catch(({ code }) => code) };
  }, unread);
  await app.page.waitFor("[data-asked]");
  process.kill(pid, "SIGKILL");
  const code = "AGENT_NOT_READY";
  expect(await outcome).toMatchObject({ refusal: { code, retryable: true }, open: code, dropped: code });

  await expect
    .poll(() => app.page.call("agentAPI.getTransportState"), patiently)
    .toMatchObject({ status: "connected" });
  // The unread request has left no session behind, so sending it again can't double anything.
  await expect.poll(() => sessions(app)).toHaveLength(before.length);
  // The very same request, with its old id, is accepted by the new agent and runs to its end.
  expect(await run(app, unread)).toMatchObject({ sessionStatus: "completed" });
});

test("a request refused as busy leaves the running session running", async () => {
  const app = await launchConnected();
  const refusals = () => app.page.heard("agentAPI.chat.onError");
  // Called once beforehand so that the refusal is heard when it comes.
  await refusals();
  await sendFromComposer(app.page, "slow");
  const { sessionId } = await untilEvent(app, "TEXT_MESSAGE_CONTENT");
  const second = chatRequest("hello", { sessionId });
  await app.page.call("agentAPI.chat.request", second);
  // One refusal, and it carries the id of the second request, so the first one isn't reported as
  // failed.
  await expect.poll(refusals).toMatchObject([{ requestId: second.requestId, error: { code: "SESSION_BUSY" } }]);
  // The button and the cancelled run that follows show that the first session was still running
  // after the refusal.
  await app.page.click(`${ASSISTANT} button[aria-label="Stop"]`);
  await untilEvent(app, "RUN_CANCELLED");
});

test("the page has its sixteen objects and nothing of Node; a frame of another origin has none of them", async () => {
  const app = await launch();
  const page = join(app.home, "foreign.html");
  // Kept as text because it is written into the frame's script. It has the same pattern as the
  // count at the end, so both look for the same names.
  const bridged =
    "Object.getOwnPropertyNames(window).filter((name) => /API$|^(telemetry|require|process)$/.test(name))";
  // Reading a property of a parent from another origin throws, which the script turns into
  // reachedParent being false.
  writeFileSync(
    page,
    `<script>let reachedParent = true;
     try { parent.agentAPI } catch { reachedParent = false }
     parent.postMessage({ found: ${bridged}, reachedParent }, "*")</script>`,
  );

  expect(await messageFromFrame(app, await loadableAddressOf(app, page))).toEqual({ found: [], reachedParent: false });
  const names = await app.page.evaluate(() => Object.getOwnPropertyNames(window));
  // Node's require and process are in the pattern too, so either of them turning up would raise
  // the count.
  expect(names.filter((name) => /API$|^(telemetry|require|process)$/.test(name))).toHaveLength(16);
});

/** How long the main process waits for one answer of the agent. */
const REQUEST_TIMEOUT_MS = 30_000;

const agentState = ({ page }: Korvane): Promise<AgentProcessState> => page.call("agentAPI.getContextState");

async function launchSignedIn() {
  const app = await launch();
  await expectEverybodyOn(app, ANN);
  await expect.poll(() => app.page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
  return { app, pid: Number((await agentState(app)).pid) };
}

test("a company switch asked of an agent that is still starting goes through", async () => {
  const { app, pid } = await launchSignedIn();
  process.kill(pid, "SIGKILL");
  // While no id is known the old one stands in, so the poll ends at a new process and not at the
  // gap between the two. The short interval is there to catch it while it is still starting.
  await expect.poll(async () => (await agentState(app)).pid ?? pid, { interval: 5 }).not.toBe(pid);
  const starting = Number((await agentState(app)).pid);
  process.kill(starting, "SIGSTOP");
  // Left pending: the agent is frozen, and the switch needs it.
  const switching = app.page.call("authAPI.switchCompany", { companyId: "c2" });
  // The agent is woken only once the switch has got as far as waiting for it; otherwise the test
  // could pass without that wait.
  await expect.poll(() => app.page.call("authAPI.getCompanySwitchDiagnostic")).toMatchObject({ stage: "agent_switch" });
  process.kill(starting, "SIGCONT");

  expect(await switching).toMatchObject({ status: "switched" });
  await expectEverybodyOn(app, ANN_AT_BETA);
  // The one code stems from the kill at the start. The slow switch itself mustn't report anything.
  await expect.poll(() => reportedCodes(app)).toEqual(["AGENT_PROCESS_LOST"]);
});

test("a run that has outlived its session doesn't keep the next person from signing in", async () => {
  const { app } = await launchSignedIn();
  await app.page.heard("agentAPI.chat.onEvent");
  await app.page.call("agentAPI.chat.request", makeChatRequest({ input: "slow" }));
  await expect.poll(() => app.page.heard("agentAPI.chat.onEvent")).not.toEqual([]);
  // The company is suspended while the slow run goes on, so the forced refresh ends the session
  // under it.
  app.services.patchState({ companies: { c1: { status: "suspended" } } });
  expect(await app.page.call("authAPI.ensureFreshSession", { forceRefresh: true })).toMatchObject({
    status: "expired",
  });

  await app.signIn({ company: "c2" });
  await expectEverybodyOn(app, ANN_AT_BETA);
});

test("a frozen agent holds up neither a refresh nor a sign-out, and catches up when it wakes", async () => {
  const { app, pid } = await launchSignedIn();
  process.kill(pid, "SIGSTOP");
  const startedAt = performance.now();
  await app.page.call("authAPI.ensureFreshSession", { forceRefresh: true });
  await app.page.call("authAPI.logout");
  // Both calls together have to stay below one timeout. Had either waited for the frozen agent to
  // the end, that alone would have taken the 30,000 ms.
  expect(performance.now() - startedAt).toBeLessThan(REQUEST_TIMEOUT_MS);

  process.kill(pid, "SIGCONT");
  // Awake again, the agent has to learn of the sign-out it slept through, before the next person
  // comes.
  await expectEverybodyOn(app, null);
  await app.signIn({ account: "a2" });
  await expectEverybodyOn(app, WANG);
}, 120_000);
