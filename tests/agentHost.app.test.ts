/*
 * Drives the running app through a kill, a company switch, a reload, a quit and a restart while an
 * answer is being written, and checks what becomes of the agent and the chat. The helpers ask the
 * window for the agent's process, its port and the chat events heard, and poll because those
 * change on their own time. The first three tests begin with launchAnswering, whose port is the
 * baseline: later generations are expected as an offset from it. What was streamed is then
 * compared with what a snapshot has stored. The last test runs the agent into its restart limit.
 */
import { chatRequest, liveThread, storedThread } from "@korvane/agent-core/testing";
import type { ChatEventMessage, ChatSnapshotResult } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { AgentProcessState, AgentTransportState } from "#shared/agent/agentStates.ts";
import { answer, connect, envelopes, lastWordOf, run, until } from "./chatInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { untilShown } from "./onScreen.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const agentState = ({ page }: Korvane): Promise<AgentProcessState> => page.call("agentAPI.getContextState");
const transport = ({ page }: Korvane): Promise<AgentTransportState> => page.call("agentAPI.getTransportState");
const chatEvents = ({ page }: Korvane): Promise<ChatEventMessage[]> => page.heard("agentAPI.chat.onEvent");
const snapshot = ({ page }: Korvane, sessionId: string): Promise<ChatSnapshotResult> =>
  page.call("agentAPI.chat.getSnapshot", sessionId);

/** On that generation of the agent's context, if one is given. */
async function untilConnected(app: Korvane, contextLifecycleGeneration?: number): Promise<AgentTransportState> {
  // Without a generation, the spread adds nothing and whichever connection is current will do.
  // After a kill or a switch the caller passes one, since the state may still show the old
  // connection for a moment.
  const expected = { status: "connected", ...(contextLifecycleGeneration && { contextLifecycleGeneration }) };
  await expect.poll(() => transport(app)).toMatchObject(expected);
  await expect.poll(() => app.page.call("agentAPI.getPortHealth")).toMatchObject({ connected: true });
  return transport(app);
}

async function killAgent(app: Korvane): Promise<void> {
  // Allows 30 seconds because an agent killed before may still be waiting for its restart, which
  // the last test sees delayed by up to 16 seconds.
  await expect.poll(async () => (await agentState(app)).pid, { timeout: 30_000 }).not.toBeNull();
  const { pid } = await agentState(app);
  // The agent may go between the poll and this second read, and then there is no process to send
  // the signal to.
  if (!pid) throw new Error("The agent ended by itself");
  process.kill(pid, "SIGKILL");
  // Returns once the pid has changed, so that a loop of kills doesn't hit the same process twice.
  // A pid of null passes as well, which is what the sixth kill of the last test ends on.
  await expect.poll(async () => (await agentState(app)).pid).not.toBe(pid);
}

/**
 * Joins the text of all chat events heard, without telling sessions apart; events of other types
 * add an empty string.
 */
async function streamedText(app: Korvane): Promise<string> {
  return (await chatEvents(app))
    .map(({ event }) => (event.type === "TEXT_MESSAGE_CONTENT" ? event.delta : ""))
    .join("");
}

async function untilMoreText(app: Korvane, characters: number): Promise<string> {
  const before = await streamedText(app);
  // Counts from the length at the time of the call: with 50 characters heard and 20 asked for, it
  // waits for at least 71.
  await expect.poll(async () => (await streamedText(app)).length).toBeGreaterThan(before.length + characters);
  return streamedText(app);
}

const launch = shareKorvane({ signIn: true });

/** Asks for a minute of text. */
async function launchAnswering() {
  const app = await launch();
  const port = await untilConnected(app);
  // The result is dropped. What matters is that the events are asked for before the request goes
  // out, ahead of the first piece of text.
  await chatEvents(app);
  await app.page.call("agentAPI.chat.request", chatRequest("slow"));
  await untilMoreText(app, 20);
  // Text has been heard by now, so there is a first event to take the session from.
  return { app, port, sessionId: (await chatEvents(app))[0]?.sessionId ?? "" };
}

/**
 * Leaves out the user's messages and the parts that aren't text, so that the result can be held
 * against the streamed text, which is joined without separators too.
 */
function answerIn({ messages }: ChatSnapshotResult): string {
  const parts = messages.filter(({ role }) => role === "assistant").flatMap((message) => message.parts);
  return parts.map((part) => (part.type === "text" ? part.text : "")).join("");
}

test("an agent killed in mid-answer comes back with the text so far, on a new port", async () => {
  const { app, port, sessionId } = await launchAnswering();
  // Taken before the wait for 200 more characters, so this much must be in the file by the time of
  // the kill. What comes later may be lost.
  const seenEarly = await streamedText(app);
  // Text reaches the file within 250 ms; this much more takes longer to write.
  await untilMoreText(app, 200);
  await killAgent(app);

  // One kill moves the generation on by two: from 1, the wait is for 3.
  const newPort = await untilConnected(app, port.contextLifecycleGeneration + 2);
  expect(newPort.runtimeInstanceId).not.toBe(port.runtimeInstanceId);
  const restored = await snapshot(app, sessionId);
  expect(restored.detail.status).toBe("interrupted");
  // The two checks hold the stored text from both sides. It begins with all that was seen early,
  // and it has nothing that the window didn't hear, though it may end sooner than the stream did.
  expect(answerIn(restored).slice(0, seenEarly.length)).toBe(seenEarly);
  expect(await streamedText(app)).toContain(answerIn(restored));

  // The interrupted session takes a further message and completes it, so the kill has not closed
  // it.
  await app.page.call("agentAPI.chat.request", chatRequest("hello", { sessionId }));
  await expect.poll(async () => (await snapshot(app, sessionId)).detail.status).toBe("completed");
  await expect.poll(() => reportedCodes(app)).toEqual(["AGENT_PROCESS_LOST"]);
});

test("a company switch during a run asks first, and each company keeps its own sessions", async () => {
  const { app, port, sessionId } = await launchAnswering();
  // Without force, a switch during a run changes nothing: the text goes on growing and the port
  // stays equal to the first one.
  expect(await app.page.call("authAPI.switchCompany", { companyId: "c2" })).toMatchObject({
    status: "confirmation_required",
    runningSessionCount: 1,
  });
  await untilMoreText(app, 20);
  expect(await transport(app)).toEqual(port);

  expect(await app.page.call("authAPI.switchCompany", { companyId: "c2", force: true })).toMatchObject({
    status: "switched",
  });
  await untilConnected(app, port.contextLifecycleGeneration + 2);
  expect((await agentState(app)).agentContext).toEqual({ accountId: "a1", companyId: "c2" });
  // The session belongs to c1, so under c2 it isn't empty or hidden but unknown.
  await expect(snapshot(app, sessionId)).rejects.toThrow("Unknown session");

  await app.page.call("authAPI.switchCompany", { companyId: "c1" });
  // Still counted from the port at the start, two for each switch: 1, then 3 in c2, then 5 back in
  // c1. The switch back needs no force, as nothing runs in c2.
  await untilConnected(app, port.contextLifecycleGeneration + 4);
  expect((await snapshot(app, sessionId)).detail.status).toBe("interrupted");
});

test("a reload gets a new port while the run goes on, and a quit in mid-answer loses none of the text", async () => {
  const { app, port, sessionId } = await launchAnswering();
  await app.page.reload();
  // The same generation with another allocation: the window has a new port, while the agent behind
  // it was not started again.
  expect((await untilConnected(app, port.contextLifecycleGeneration)).allocationId).not.toBe(port.allocationId);
  const running = await snapshot(app, sessionId);
  expect(running.detail.status).toBe("in_progress");

  const next = await app.restart();
  // Generations begin anew with the application, so this one is absolute and not an offset from
  // the old port.
  await untilConnected(next, 1);
  const restored = await snapshot(next, sessionId);
  expect(restored.detail.status).toBe("interrupted");
  // The run went on between the snapshot and the quit, so the stored answer may be longer than the
  // one read then.
  expect(answerIn(restored)).toContain(answerIn(running));
  expect(next.log().map(({ message }) => message)).toContainEqual(
    expect.stringContaining('"exitCode":0,"graceful":true'),
  );
  // An agent that ends in good order with the application must not be reported as lost, unlike the
  // killed one in the first test.
  expect(reportedCodes(next)).toEqual([]);
});

test("a reload in mid-answer misses and repeats nothing, and an approval waits through a restart", async () => {
  const app = await connect(await launch());
  // Left unanswered on purpose until after the restart, where answer() takes it up again.
  const asked = await run(app, chatRequest("approve"));
  const slow = chatRequest("slow");
  await app.page.call("agentAPI.chat.request", slow);
  // Waits until some events of the slow run are out, so that the reload falls in the middle of it.
  const { sessionId } = await until(app, ({ requestId, seq }) => requestId === slow.requestId && seq > 5);

  await app.page.reload();
  const { streamEpoch, atSeq, messages } = await snapshot(await connect(app), sessionId);
  // The snapshot holds the thread up to atSeq, and the subscription goes on right after it. A
  // lower number would repeat events, a higher one would skip some.
  await app.page.call("agentAPI.chat.subscribe", sessionId, { streamEpoch, afterSeq: atSeq });
  await until(app, ({ seq }) => seq > atSeq + 20);
  // Ends the run at a known point, so that the thread can be compared for equality after the
  // restart.
  await app.page.call("agentAPI.chat.cancel", { type: "chat-cancel", requestId: slow.requestId, sessionId });
  await lastWordOf(app, slow.requestId);
  // Lays the events heard since the reload over the thread of the snapshot, which gives what the
  // window would show.
  const seen = liveThread(await envelopes(app), storedThread(messages));

  const restarted = await connect(await app.restart());
  expect(storedThread((await snapshot(restarted, sessionId)).messages)).toEqual(seen);
  const { turnId } = await answer(restarted, asked);
  // The answer given after the restart must carry on the turn that asked. Of its two actions, one
  // was done and one was not.
  expect(
    await restarted.page.call("agentAPI.chat.getTurnActionExecutions", { sessionId: asked.sessionId, turnId }),
  ).toMatchObject({
    turnId: asked.turnId,
    summary: { totalCount: 2, fullySucceededCount: 1, notExecutedCount: 1 },
  });
}, 150_000);

// Kills count together within one run of the application, and the test before this one has just begun another.
test("six kills in a minute end in a degraded agent and one notice; one can still sign out and quit", async () => {
  const app = await launch();
  await untilConnected(app);
  // Both events are asked for before the first kill, since they are read back as complete lists
  // further down.
  await app.page.heard("agentAPI.onDegraded");
  await app.page.heard("agentAPI.onGatewayEvent");
  for (let kills = 0; kills < 6; kills++) await killAgent(app);

  expect(await agentState(app)).toMatchObject({ state: "degraded", pid: null, contextReady: false });
  expect(await app.page.call("agentAPI.getPortHealth")).toMatchObject({ connected: false, degraded: true });
  expect(await app.page.heard("agentAPI.onDegraded")).toEqual([{ reason: "restart-limit-exceeded" }]);
  const lifecycle = await app.page.heard("agentAPI.onGatewayEvent");
  // Five restarts, each after twice the delay of the one before, 31 seconds in all; the sixth kill
  // gets none. Events without a delay drop out here.
  expect(lifecycle.flatMap(({ delayMs }) => delayMs ?? [])).toEqual([1000, 2000, 4000, 8000, 16_000]);
  await expect.poll(() => reportedCodes(app).filter((code) => code === "AGENT_DEGRADED")).toHaveLength(1);

  // A reloaded window was not there for the event, so the notice has to come from the state that
  // the application keeps.
  await app.page.reload();
  await untilShown(app.page, "Agent failed repeatedly. Please restart the app.");
  expect(await app.page.call("agentAPI.getPortHealth")).toMatchObject({ degraded: true, prePortQueue: 0 });

  // The switch answers with an error instead of waiting for an agent that won't come back.
  expect(await app.page.call("authAPI.switchCompany", { companyId: "c2" })).toMatchObject({
    error: { message: "The agent is not running" },
  });
  await app.page.call("authAPI.logout");
  // Signing out must not wait in vain for the dead agent either, which would leave a timeout in
  // the log.
  expect(JSON.stringify(app.log())).not.toMatch(/supervisor\.\w+ timed out/);

  await app.quit();
  expect(await app.exited).toBe(0);
  await expect.poll(app.processIds).toEqual([]);
}, 150_000);
