/*
 * Tests the chat from a page's side: a signed-in agent is started, and its window sends messages
 * and checks the answers, events and snapshots. Some tests script the model with modelCalling. The
 * others rely on the fixture's own model, where the words of the message, such as "ask", "fail" or
 * "slow", decide how the turn goes. What was stored is mostly checked through a later snapshot,
 * not in the database.
 */
import { join } from "node:path";
import { createDatabase } from "@korvane/db";
import type { ChatSessionListGet } from "@korvane/protocol";
import { expect, test } from "vitest";
import { bootstrapAgentDatabase } from "../../ground/store/agentDatabases.ts";
import { companyFolderIn, freshHome, modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

test("the session list is newest first, filtered, and paged without losing a session that changed", async () => {
  // The clock moves on by one at each reading, so no two sessions share a time and their order is
  // certain.
  let now = 0;
  const { window } = await signedInAgent({ model: modelCalling(["read", {}]), clock: () => (now += 1) });
  const ids: string[] = [];
  for (const title of ["Apples 100%", "Pears", "More apples"]) ids.push((await window.run(title)).sessionId);
  const list = (filter: Partial<ChatSessionListGet>) =>
    window.query({ type: "chat-session-list-get", requestId: "q", ...filter }, "chat-session-list-result");
  const titles = async (filter: Partial<ChatSessionListGet>) => (await list(filter)).items.map(({ title }) => title);

  // This page holds only "More apples", the newest. It is archived before the next page is read,
  // and the cursor must still lead to the other two without a gap.
  const { nextCursor } = await list({ limit: 1 });
  await window.query({ type: "chat-session-archive", sessionId: ids[2] ?? "" }, "chat-session-archive-result");
  expect(await titles({ cursor: nextCursor })).toEqual(["Pears", "Apples 100%"]);
  // The keyword ignores case, and null for archived takes in archived and open sessions alike.
  expect(await titles({ keyword: "APPLES", archived: null })).toEqual(["More apples", "Apples 100%"]);
  // In an SQL LIKE pattern a bare percent sign matches everything, so "Pears" would turn up here
  // if it weren't escaped.
  expect(await titles({ keyword: "%" })).toEqual(["Apples 100%"]);
  expect(await titles({ archived: true })).toEqual(["More apples"]);
  expect(await titles({ status: ["failed"] })).toEqual([]);
});

test("history and snapshots are read in pages that add up to the whole session", async () => {
  const { window } = await signedInAgent({ model: modelCalling(["read", {}]) });
  const { sessionId } = await window.run("one");
  for (const input of ["two", "three"]) await window.run(input, { sessionId });
  const whole = await window.snapshot(sessionId);

  const history = (cursor?: string) =>
    window.query({ type: "chat-history-get", sessionId, limit: 5, cursor }, "chat-history-result");
  const newer = await history();
  const older = await history(newer.nextCursor);
  // History comes newest first and a snapshot oldest first, so the two pages are joined and then
  // reversed before they are compared.
  expect([...newer.messages, ...older.messages].reverse()).toEqual(whole.messages);

  const last = await window.snapshot(sessionId, { turnLimit: 2 });
  // Of three turns, the first request gets the second and third. The second asks for what lies
  // before the earlier of those, which leaves one turn and nothing older.
  const first = await window.snapshot(sessionId, { turnLimit: 2, beforeTurnId: last.turns[0]?.turnId });
  expect([...first.messages, ...last.messages]).toEqual(whole.messages);
  expect([newer.hasMore, older.hasMore, last.hasOlderTurns, first.hasOlderTurns]).toEqual([true, false, true, false]);
});

test("what came with a message is kept with it; the user's title and rating stay", async () => {
  const { window } = await signedInAgent();
  const modelSwitch = { fromModelRef: "auto", toModelRef: "korvane-deep" };
  const { sessionId, turnId } = await window.send("look", {
    references: [
      { id: "r", kind: "url", title: "Shop", locatorType: "url", locator: "https://a.test", metadata: {}, more: 1 },
    ],
    requestedSkills: [{ id: "s", skillId: "research", order: 1 }],
    biDashboard: { placeholderId: "b", title: "Board", locatorType: "nodeId", locator: "node" },
    data: { modelSwitch, context: { files: [{ name: "orders.csv", path: "/data/orders.csv" }] } },
  });
  // The title is set before the wait for the recommendations, so that anything the turn still does
  // to the session has its chance to overwrite it.
  await window.query(
    { type: "chat-session-title-update", sessionId, title: "Mine" },
    "chat-session-title-update-result",
  );
  await window.until("SESSION_RECOMMENDATION_READY");
  await window.query({ type: "chat-feedback-submit", sessionId, turnId, value: "up" }, "chat-feedback-submit-result");

  const { detail, messages } = await window.snapshot(sessionId);
  expect(detail).toMatchObject({ title: "Mine", contextStripSummary: { inputFileCount: 1 } });
  // The length of the array counts too: there are three messages, and the rating lands on the
  // last. The parts have an order of their own, with the file before the skill, though the request
  // names the file last.
  expect(messages).toMatchObject([
    {
      metadata: { model_switch: modelSwitch },
      parts: [
        { text: "look" },
        { referenceId: "r" },
        { locator: "/data/orders.csv" },
        { skillId: "research" },
        { locator: "node" },
      ],
    },
    {},
    { feedback: { value: "up" } },
  ]);
  expect(await window.query({ type: "chat-turn-replay-get", turnId }, "chat-turn-replay-result")).toMatchObject({
    toolCalls: [{ toolName: "web_search", status: "completed", output: { ok: true } }],
    stateTransitions: [{ to: "running" }, { to: "completed" }],
  });
});

test("a session that was migrated with next to nothing but its ids opens and goes on", async () => {
  const home = freshHome();
  const storePath = join(companyFolderIn(home), "store.sqlite");
  // The tables have to exist before the rows go in, and the agent must find them at its first
  // start, so the same home is handed to it below.
  bootstrapAgentDatabase(storePath, join(home, "checkpoints.sqlite"));
  // All columns but the ids and the session's status keep their defaults. The id "../old" would
  // lead out of its folder if it were used as a file name as it stands.
  createDatabase(storePath)
    .exec(`INSERT INTO session (id, status) VALUES ('../old', 'in_progress'); INSERT INTO turn (id, session_id) VALUES ('t', '../old');
      INSERT INTO message (id, session_id) VALUES ('m', '../old'); INSERT INTO message_part (message_id) VALUES ('m')`)
    .close();
  const { window } = await signedInAgent({ home });
  const { turnId } = await window.run("hello", { sessionId: "../old" });
  expect((await window.snapshot("../old")).turns).toMatchObject([{ turnId: "t" }, { turnId }]);
});

test("a session that is archived while it asks ends with events that allow the next message", async () => {
  const { window } = await signedInAgent();
  const { sessionId } = await window.run("ask");
  // The wait begins before the archiving, since the event may arrive ahead of the query's answer
  // and would then be missed.
  const ended = window.until("TURN_FINALIZED");
  await window.query({ type: "chat-session-archive", sessionId }, "chat-session-archive-result");
  expect(await ended).toMatchObject({ canSend: true, submitKind: "user_message" });
});

test("a turn that failed without a word can be reported", async () => {
  const { window } = await signedInAgent();
  const { sessionId, turnId } = await window.send("fail");
  const report = { type: "chat-feedback-submit", sessionId, turnId, value: "down" } as const;
  await window.query(report, "chat-feedback-submit-result");
  // The failed turn left no answer, so the user's own message is the only one and carries the
  // rating.
  expect((await window.snapshot(sessionId)).messages).toMatchObject([{ feedback: { value: "down" } }]);
});

test("a stopped turn names what it had written of its answer, and never its work", async () => {
  const { window } = await signedInAgent({ speed: 0.01 });
  // The cancel needs no answer here: messages are handled in the order they arrive, so the
  // snapshot that follows already shows the stopped turn.
  const stop = async ({ sessionId, requestId }: { sessionId: string; requestId: string }) => {
    window.port.postMessage({ type: "chat-cancel", sessionId, requestId });
    return (await window.snapshot(sessionId)).turns;
  };
  // Listening starts before the message is sent, so the first piece of text can't slip by.
  const [stopped, writing] = await Promise.all([window.until("TEXT_MESSAGE_CONTENT").then(stop), window.send("slow")]);
  expect(stopped).toMatchObject([{ status: "interrupted", finalAssistantMessageId: `${writing.turnId}:final` }]);
  // A turn that stops at a question has no answer text yet, so it names no final message.
  expect(await stop(await window.send("ask"))).toMatchObject([
    { status: "interrupted", finalAssistantMessageId: null },
  ]);
});

test("a played fault refuses, drops or delays one chat message of its type", async () => {
  const { agent, window } = await signedInAgent({ bearerToken: "secret", faults: "1" });
  const { sessionId } = await window.run("hello");
  const chat = "chat-session-title-update";
  const rename = (title: string) => window.query({ type: chat, sessionId, title }, `${chat}-result`);
  const storedTitle = async () => (await window.snapshot(sessionId)).detail.title;

  await agent.orderFault({ chat, error: { code: "PLAYED", message: "No" } });
  await expect(rename("Refused")).rejects.toThrow("PLAYED: No");
  // A dropped message is never answered, so it is posted directly; a query would wait in vain.
  // That it isn't refused again shows that the earlier fault was used up.
  await agent.orderFault({ chat, drop: true });
  window.port.postMessage({ type: chat, sessionId, title: "Dropped" });
  expect(await storedTitle()).toBe("Hello");

  await agent.orderFault({ chat, delayMs: 50 });
  // Both are read in one step, before any timer.
  const late = rename("Late");
  // The delay holds back the answer and not the work. The snapshot, asked for second, therefore
  // shows the new title and wins against an answer that is kept for 50 ms.
  expect(await Promise.race([late.then(() => "answered"), storedTitle()])).toBe("Late");
  // Lets the held answer arrive before the test ends.
  await late;
});
