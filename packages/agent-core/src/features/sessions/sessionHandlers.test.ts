/*
 * Drives sessions through the window of a signed-in test agent: control requests on one side, chat
 * turns and their events on the other. The first test follows a session from its key to its
 * deletion. The other two cut work off, by a kill or by a stop, and check what a later start makes
 * of it. Both subscribe to the chat and wait for an event, since a start answers before its turn
 * has ended.
 */
import { expect, test } from "vitest";
import { answerIn, liveThread, storedThread } from "../../testing/index.ts";
import { signedInAgent } from "../../testing/testAgent.fixture.ts";

const OF_BOT = { agentId: "main", channel: "telegram", sessionKey: "chat-7" } as const;

test("a channel's key opens one session, which takes messages and is listed without its children", async () => {
  const { window } = await signedInAgent();
  const created = await window.control("session", "create", { ...OF_BOT, name: "Zoë's chat" });
  const id = created.ok ? created.data.id : "";
  expect(created).toMatchObject({ data: { ...OF_BOT, status: "pending" } });
  await window.run("agents", { sessionId: id });
  // Asked without a name this time, so the name in the answer can only be the stored one: the key
  // has found the first session.
  expect(await window.control("session", "create", OF_BOT)).toMatchObject({
    data: { id, name: "Zoë's chat", status: "completed" },
  });

  await window.control("session", "create", { ...OF_BOT, channel: "feishu" });
  expect(await window.control("session", "list", { pageSize: 1 })).toMatchObject({ data: { total: 2, items: [{}] } });
  // Only the first session has run a turn, and the keyword must match its name whatever the case,
  // also for a letter outside ASCII.
  for (const filter of [{ status: "completed" }, { keyword: "ZOË" }]) {
    expect(await window.control("session", "list", filter)).toMatchObject({ data: { total: 1, items: [{ id }] } });
  }
  await window.control("session", "delete", { id });
  expect([
    await window.control("session", "get", { id }),
    await window.control("session", "start", { id }),
    await window.control("session", "create", { ...OF_BOT, agentId: "gone" }),
  ]).toMatchObject(Array(3).fill({ error: { code: "NOT_FOUND" } }));
});

test("start goes on where a kill cut the work off, without doing it again, and only once", async () => {
  const before = await signedInAgent({ speed: 0.5 });
  const { sessionId: id, turnId: cutOff } = await before.window.send("hello");
  // The kill comes after a tool's result, so there is finished work that a start could wrongly
  // repeat.
  await before.window.until("TOOL_CALL_RESULT");
  before.agent.kill();
  const { window } = await signedInAgent({ home: before.home });
  window.port.postMessage({ type: "chat-subscribe", sessionId: id });
  // The new window hears only what happens from now on, so the live thread has to be built on what
  // was stored before.
  const seenBefore = storedThread((await window.snapshot(id)).messages);

  // Listening begins before the start, or the event could pass unheard.
  const end = window.until("SESSION_RECOMMENDATION_READY");
  const answers = await Promise.all([1, 2].map(() => window.control("session", "start", { id })));
  expect(answers).toMatchObject([{ data: { status: "in_progress" } }, { error: { code: "INVALID_STATE" } }]);
  const { turnId } = await end;
  const { turns, messages } = await window.snapshot(id);
  // The resumed work is a turn of its own, tied to the one that was cut off by logicalTurnId.
  expect(turns).toMatchObject([{ status: "interrupted" }, { turnId, logicalTurnId: cutOff, status: "completed" }]);
  expect(liveThread(window.envelopes, seenBefore)).toEqual(storedThread(messages));
  expect(answerIn(storedThread(messages), turnId)).toContain("Here is what I found on “hello”");
  expect(messages.flatMap(({ parts }) => parts).filter(({ type }) => type === "tool-call")).toHaveLength(1);
  expect(await window.control("session", "start", { id })).toMatchObject({ error: { code: "INVALID_STATE" } });
});

test("start never runs an operation that was stopped while it waited for approval", async () => {
  const { window } = await signedInAgent();
  const { sessionId: id } = await window.run("approve");
  window.port.postMessage({ type: "chat-subscribe", sessionId: id });
  await window.control("session", "stop", { id });
  const end = window.until("SESSION_RECOMMENDATION_READY");
  await window.control("session", "start", { id });
  const { turnId } = await end;
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("I changed 0 of 2 budgets.");
});
