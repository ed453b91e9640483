import { ModelError, type TurnModel } from "@korvane/agent-core/testing";
import { expect, test, vi } from "vitest";
import { MockChatTransport } from "../transport/mock/MockChatTransport.ts";
import { type ChatWindow, openChatWindow, patiently, startChatAgent } from "./chatOnRealAgent.fixture.tsx";

const texts = (window: ChatWindow) =>
  window.shown().map(({ parts }) => parts.filter((part) => typeof part === "string").join(""));
const untilTexts = (window: ChatWindow, expected: unknown[]) =>
  expect.poll(() => texts(window), patiently).toEqual(expected);
const untilSays = (window: ChatWindow, text: string) =>
  expect.poll(() => texts(window).at(-1), patiently).toContain(text);
const refusal = { code: "PLAYED", message: "Not now" };

async function newChat(options: Parameters<typeof startChatAgent>[0] = {}) {
  const started = await startChatAgent(options);
  const window = started.openWindow();
  await window.show();
  return { ...started, window };
}

function modelThat(respond: TurnModel["respond"]): TurnModel {
  const capabilities = { text: true, image: false, toolCalling: true };
  return {
    respond,
    catalog: async () => [
      { modelRef: "auto", displayName: "Auto", multiplier: 1, capabilities, availability: "available" },
    ],
    readingOf: async () => ({ tokens: 0, limit: 1, limitKnownFrom: "nothing" }),
    summarize: async () => "",
    title: async () => null,
    followUps: async () => [],
  };
}

test("a send that fails at once leaves no trace, whether the client is busy or no model is chosen", async () => {
  const { window } = await newChat();
  expect(() => window.send("no model", { modelRef: " " })).toThrow("A model must be selected");
  window.send("compact");
  expect(() => window.send("too soon")).toThrow("Chat client is busy");
  await untilTexts(window, ["compact", "I condensed our conversation and can go on."]);
  await window.until({ canSend: true, payloadMap: new Map() });
  await expect.poll(() => window.view().recommendation?.recommendations, patiently).toHaveLength(3);
});

test("a stop keeps the text so far, is reported, and the next message goes out", async () => {
  const { window, elsewhere } = await newChat({ speed: 0.2 });
  window.send("slow");
  await untilSays(window, "Day 3");
  window.view().stop();
  await window.until({ sessionStatus: "interrupted", canSend: true, isStreaming: false, isRequestPending: false });
  const { messages } = await elsewhere.snapshot(window.view().resolvedSessionId ?? "");
  await untilTexts(window, ["slow", Object(messages[1]?.parts[0]).text]);
  window.send("compact");
  await untilSays(window, "can go on.");
  expect(window.visit().tracked).toContainEqual({
    name: "task_stopped",
    properties: expect.objectContaining({ taskId: messages[0]?.turnId, taskStage: "responding" }),
  });
  expect(window.visit().session?.runtimeKey).toMatch(/recovery-0$/);
});

test("a message that never reached the agent can be stopped, and sent again", async () => {
  const { window, agent } = await newChat();
  await agent.orderFault({ chat: "chat-request", drop: true });
  window.send("compact");
  window.view().stop();
  await window.until({ runError: { message: "The agent did not get this message" }, isRequestPending: false });
  window.view().retry();
  await untilTexts(window, ["compact", "I condensed our conversation and can go on."]);
});

test("a run that began while the window was elsewhere shows as running, and can be stopped from here", async () => {
  const { window, elsewhere } = await newChat({ speed: 0.2 });
  const { sessionId } = await elsewhere.send("ask");
  await window.show(sessionId);
  await window.until({ sessionStatus: "waiting" });
  await window.show(sessionId);
  window.view().stop();
  await window.until({ sessionStatus: "interrupted", waitingId: null });

  await window.show();
  await elsewhere.send("slow", { sessionId });
  await window.show(sessionId);
  await window.until({ sessionStatus: "in_progress", canSend: false, canStop: true, isStreaming: true });
  await untilSays(window, "Day 3");

  await window.show();
  await elsewhere.control("session", "stop", { id: sessionId });
  await window.show(sessionId);
  await window.until({ sessionStatus: "interrupted", canSend: true, isRequestPending: false, isStreaming: false });
});

test("Retry puts an answer in the place of the failed turn's work, in every window", async () => {
  const finish = Promise.withResolvers<void>();
  const model = modelThat(async function* ({ requestKind }) {
    const isRetry = requestKind === "regenerate";
    yield { kind: "text", delta: isRetry ? "Second try" : "Half done", final: isRetry };
    if (!isRetry) throw new ModelError("Broken", { code: "BROKEN" });
    await finish.promise;
  });
  const { window, openWindow } = await newChat({ model });
  window.send("go");
  await window.until({ runError: { errorCode: "BROKEN" }, payloadMap: new Map() });
  const [watching, away] = [openWindow(), openWindow()];
  const sessionId = window.view().resolvedSessionId ?? "";
  await Promise.all([watching.show(sessionId), away.show(sessionId)]);
  await away.until({ runError: { errorCode: "BROKEN" } });
  await away.show();
  await untilTexts(window, ["go", "Half done"]);

  window.view().retry();
  for (const each of [window, watching]) await untilTexts(each, ["go", "Second try"]);
  finish.resolve();
  await window.until({ sessionStatus: "completed" });
  await away.show(sessionId);
  for (const each of [window, watching, away]) {
    await each.until({ sessionStatus: "completed", runError: null });
    await untilTexts(each, ["go", "Second try"]);
  }
});

test("a refused message stays with its reason until it is retried, or is given back when another is sent", async () => {
  const { window, agent } = await newChat();
  await agent.orderFault({ chat: "chat-request", error: refusal });
  window.send("compact");
  await window.until({ runError: { message: "Not now" }, canSend: true });
  expect(texts(window)).toEqual(["compact"]);
  window.view().retry();
  await untilTexts(window, ["compact", expect.any(String)]);
  await window.until({ runError: null, canSend: true });

  window.send("refuse");
  await window.until({ runError: { errorCode: "PLAYED_REFUSAL" }, canSend: true });
  expect(texts(window).at(-1)).toBe("refuse");
  const onWithdrawn = vi.fn();
  window.visit().session?.context.pendingRequestRef.onWithdrawn(onWithdrawn);
  window.send("retry");
  await untilTexts(window, ["compact", expect.any(String), "retry", "The model was busy, and has answered now."]);
  expect(onWithdrawn.mock.calls).toMatchObject([[{ text: "refuse" }]]);

  await window.until({ canSend: true });
  window.send("refuse");
  await window.until({ runError: { errorCode: "PLAYED_REFUSAL" } });
  await window.show(window.view().resolvedSessionId ?? "");
  await window.until({ runError: null });
});

test("a refused message is sent again to the model that is chosen now", async () => {
  const { window, agent, elsewhere } = await newChat();
  await agent.orderFault({ chat: "chat-request", error: refusal });
  const modelSwitch = { fromModelRef: "auto", toModelRef: "gone" };
  window.send("compact", { modelRef: "gone", data: { modelSwitch } });
  await window.until({ runError: { message: "Not now" }, canSend: true });
  window.view().retry();
  await untilSays(window, "can go on.");
  const { detail } = await elsewhere.snapshot(window.view().resolvedSessionId ?? "");
  expect([detail.model?.modelRef, window.view().modelSwitchByMessageId.size]).toEqual(["auto", 0]);
});

test("a message that meets another window's run says so, lets that run go on, and can be sent after it", async () => {
  const { window, elsewhere } = await newChat({ speed: 0.2 });
  const { sessionId } = await elsewhere.run("fail");
  await window.show(sessionId);
  void elsewhere.send("slow", { sessionId });
  window.send("compact");
  await window.until({ runError: { errorCode: "SESSION_BUSY" }, sessionStatus: "in_progress", isStreaming: true });
  await untilTexts(window, ["fail", "slow", expect.stringContaining("Day 3"), "compact"]);
  window.view().stop();
  await window.until({ sessionStatus: "interrupted" });
  window.view().retry();
  await untilTexts(window, ["fail", "slow", expect.any(String), "compact", expect.stringContaining("can go on.")]);
  await window.until({ runError: null });
});

test.each(["ask", "approve"])("cards of %s whose answer is refused come back, and are answered once", async (word) => {
  const { window, agent } = await newChat();
  window.send(word);
  await window.until({ sessionStatus: "waiting", waitingId: expect.any(String) });
  const { waitingId, waitingCards, sendWaitingAnswer } = window.view();
  const answers = waitingCards.map(({ id }) => ({ cardId: id, actionId: "reject" }));
  sendWaitingAnswer("another", answers);
  sendWaitingAnswer(waitingId ?? "", answers, 2);

  await agent.orderFault({ chat: "chat-request", error: refusal });
  sendWaitingAnswer(waitingId ?? "", answers);
  await window.until({ sessionStatus: "waiting", waitingId, runError: { message: "Not now" } });
  expect(window.view().localWaitingAnswersById.size).toBe(0);

  const refusals = vi.fn();
  window.transport.onChatError(refusals);
  sendWaitingAnswer(waitingId ?? "", answers);
  sendWaitingAnswer(waitingId ?? "", answers);
  await window.until({ sessionStatus: "completed", waitingId: null, runError: null });
  expect(refusals).not.toHaveBeenCalled();
});

test("a question is answered, and a failed turn retried, before the session's model is known", async () => {
  const { window, elsewhere } = await newChat();
  const { sessionId } = await elsewhere.run("ask");
  await window.show(sessionId, { modelRef: null });
  await window.until({ sessionStatus: "waiting", waitingId: expect.any(String) });
  const { waitingId, waitingCards } = window.view();
  window.view().sendWaitingAnswer(
    waitingId ?? "",
    waitingCards.map(({ id }) => ({ cardId: id, freeText: "Sales" })),
  );
  await window.until({ sessionStatus: "completed", waitingId: null });

  await elsewhere.run("fail", { sessionId });
  await window.until({ sessionStatus: "failed", failedTurnId: expect.any(String) });
  window.view().retry();
  await untilSays(window, "This time it worked.");
});

test("a recovery whose snapshot fails shows the error, and Reload goes on with a new client", async () => {
  const { window, agent, elsewhere } = await newChat({ speed: 0.1 });
  const { sessionId } = await elsewhere.run("fail");
  await window.show(sessionId);
  await agent.orderFault({ chat: "chat-snapshot-get", error: refusal });
  window.send("slow");
  await untilSays(window, "Day 2");
  window.visit().session?.reloadSnapshot();
  await expect.poll(() => window.visit().session?.error?.message, patiently).toBe("Not now");
  expect(window.visit().session?.runtimeKey).toMatch(/recovery-0$/);
  window.visit().session?.reloadSnapshot();
  await expect.poll(() => window.visit().session?.runtimeKey, patiently).toMatch(/recovery-1$/);
  await untilSays(window, "Day 20:");
  expect(
    texts(window)
      .at(-1)
      ?.match(/Day \d+:/g)
      ?.slice(0, 20),
  ).toEqual(Array.from({ length: 20 }, (_, day) => `Day ${day + 1}:`));
});

test("without an agent, a listed session streams the demo, keeps it, and can be stopped", async () => {
  const window = openChatWindow(new MockChatTransport());
  await window.show("ms_2");
  window.send("Show the TOOL");
  await window.until({ isStreaming: true });
  await window.until({ sessionStatus: "completed", payloadMap: new Map() });
  window.send("again");
  await untilSays(window, "Hello!");
  window.view().stop();
  await window.until({ sessionStatus: "interrupted", canSend: true, payloadMap: new Map() });
  expect(window.visit().session?.runtimeKey).toMatch(/recovery-0$/);
  await window.show("ms_2");
  await untilTexts(window, [
    "Show the TOOL",
    expect.stringMatching(/demo\.$/),
    "",
    "again",
    expect.stringContaining("Hello!"),
  ]);
  expect(JSON.stringify(window.shown()[2])).toContain("3 results found");
});
