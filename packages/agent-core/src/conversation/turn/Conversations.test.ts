/*
 * Plays whole turns through a test agent and its window, then checks what became of them. A test
 * scripts the model by setting `respond`, or sends a word such as "slow" or "gap" and watches what
 * follows. The window collects the envelopes it is sent, and `snapshot` gives what the store
 * holds. Several tests compare the two, `liveThread` built from the envelopes and `storedThread`
 * from the snapshot, since a page that followed along and one that loads later must show the same.
 * `send` comes back while the turn still goes on, whereas `run` comes back with the event that it
 * ended on.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isStreamControlEvent } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { MessageTable } from "../../ground/store/MessageTable.ts";
import { answer, call } from "../../scripted/Scene.ts";
import {
  answerFieldsFor,
  answerIn,
  chatRequest,
  liveThread,
  ModelError,
  storedThread,
  TEST_CONTEXT,
  usualAnswersTo,
} from "../../testing/index.ts";
import { companyFolderIn, modelCalling, signedInAgent, storyOf } from "../../testing/testAgent.fixture.ts";
import { NOTES } from "../tools/ToolOutput.ts";

// The first three words are stopped while the turn runs, the last two while it waits for the user.
// `stop` takes both states.
test.each([
  { word: "slow", at: "TEXT_MESSAGE_CONTENT" },
  { word: "hello", at: "TOOL_CALL_ARGS" },
  { word: "compact", at: "CONTEXT_COMPACTION_STARTED" },
  { word: "ask", at: "WAITING_REQUESTED" },
  { word: "approve", at: "WAITING_REQUESTED" },
] as const)("stopping $word at $at closes what is open, once, and frees the session", async ({ word, at }) => {
  const { window } = await signedInAgent({ speed: word === "hello" || word === "compact" ? 0.3 : 0.02 });
  // Listening starts together with sending, so the event can't pass unseen before `until` waits
  // for it.
  const [{ sessionId, requestId }] = await Promise.all([window.send(word), window.until(at)]);
  const cancel = () => window.query({ type: "chat-cancel", requestId, sessionId }, "chat-cancel-result");
  // Two stops go out at once, and the cancel is posted first. It ends the turn, so the session
  // stop finds the latest turn already interrupted and changes nothing.
  const [first] = await Promise.all([cancel(), window.control("session", "stop", { id: sessionId })]);
  expect([first.accepted, (await cancel()).accepted]).toEqual([true, false]);

  const { messages, detail } = await window.snapshot(sessionId);
  // The pattern cuts the story up to and including its first RUN_CANCELLED. A second cancellation
  // or any late output would remain in the rest and fail the comparison.
  expect(storyOf(window.envelopes).replace(/^.*? RUN_CANCELLED/, "")).toBe(" TURN_FINALIZED");
  expect(liveThread(window.envelopes)).toEqual(storedThread(messages));
  // A part left in one of these states would look as if it were still under way whenever the
  // session is opened again.
  expect(JSON.stringify(messages)).not.toMatch(/"(running|streaming|input-streaming|not_started)"/);
  expect(detail).toMatchObject({ status: "interrupted", waiting: null, canSend: true });
  expect(await window.control("inbox", "getUnreadCount", {})).toMatchObject({ data: { count: 0 } });

  // `cancel` still carries the first request's id. The store knows that request and the latest
  // turn has another one, so the cancel is turned down and the new run goes on.
  await window.send("slow", { sessionId });
  expect((await cancel()).accepted).toBe(false);
});

test("stopping a parent stops its children, and a forced switch stops everything", async () => {
  const child = { description: "Long work", prompt: "slow" };
  const model = modelCalling();
  // Only the parent is offered `spawn_agent`, which tells its calls from the children's. A child
  // never answers: it hangs until its signal aborts, so nothing but a stop can end it.
  model.respond = async function* ({ tools }, signal) {
    if (tools.some(({ name }) => name === "spawn_agent"))
      yield* [call("spawn_agent", child), call("spawn_agent", child)];
    else await new Promise((resolve) => signal.addEventListener("abort", resolve));
  };
  const { agent, window } = await signedInAgent({ model });
  // Opening a child emits a custom event on the parent's run, so by then there is a child to stop.
  const [{ sessionId }] = await Promise.all([window.send("go"), window.until("CUSTOM")]);

  const other = { ...TEST_CONTEXT, companyId: "company-2" };
  // Parent and children together count as 1, because sessions with a parent are left out of the
  // number.
  expect(await agent.ask("switchContext", other)).toMatchObject({
    status: "confirmation_required",
    runningSessionCount: 1,
  });
  expect(await agent.ask("switchContext", { ...other, force: true })).toMatchObject({ status: "switched" });
  await window.closed;
  // The end of the turn has to reach the window before its port closes, or the page would show the
  // session as running.
  expect(window.envelopes.at(-1)).toMatchObject({ sessionStatus: "interrupted", event: { type: "TURN_FINALIZED" } });
  // The session belongs to the first company. The new context doesn't find it, while signing in to
  // the old one again shows it with both children interrupted.
  await expect(agent.openPort(1, other).snapshot(sessionId)).rejects.toThrow("SESSION_NOT_FOUND");
  expect(await (await agent.signIn()).snapshot(sessionId)).toMatchObject({
    detail: { interruptReason: "context_switch" },
    subAgentSessions: [{ status: "interrupted" }, { status: "interrupted" }],
  });
});

test("a window that joins in mid-answer gets the rest once, although the asking window has closed", async () => {
  const { agent, window } = await signedInAgent({ speed: 0.01 });
  const [{ sessionId }] = await Promise.all([window.send("hello"), window.until("TEXT_MESSAGE_CONTENT")]);
  // The run belongs to the agent, not to the port that asked for it, so it goes on without a
  // window.
  window.port.close();
  const late = agent.openPort(2);
  const { streamEpoch, atSeq, messages } = await late.snapshot(sessionId);
  // `atSeq` is the place up to which the snapshot reaches. Subscribing after exactly that place
  // joins the two: an earlier one would repeat text, a later one would lose some.
  late.port.postMessage({ type: "chat-subscribe", sessionId, streamEpoch, afterSeq: atSeq });
  await late.until("TURN_FINALIZED");
  // The late window's thread starts from its first snapshot and adds the envelopes received since.
  // It must equal a snapshot taken after the end.
  expect(liveThread(late.envelopes, storedThread(messages))).toEqual(
    storedThread((await late.snapshot(sessionId)).messages),
  );

  const resync = (place: object) => late.query({ type: "chat-subscribe", sessionId, ...place }, "chat-resync-required");
  // An unknown epoch means that the numbering has begun anew, so `afterSeq` says nothing. With the
  // right epoch, 9,999 lies beyond what was sent. Either way the page has to read the session
  // again.
  expect(await resync({ streamEpoch: "earlier", afterSeq: 1 })).toMatchObject({ reason: "server-restarted" });
  expect(await resync({ streamEpoch, afterSeq: 9_999 })).toMatchObject({ reason: "cursor-expired" });
});

test("requests that can't be taken are refused and leave nothing; a repeated one starts nothing", async () => {
  const { window } = await signedInAgent();
  // Each key is text that the error must contain, each value the fields that spoil an otherwise
  // ordinary request.
  const refusals = {
    SESSION_NOT_FOUND: { sessionId: "gone" },
    USER_TENANT_MODEL_UNAVAILABLE: { modelRef: "korvane-retired" },
    STALE_CONTEXT: { contextLifecycleGeneration: 0 },
    "INVALID_REQUEST: The message is empty": { input: " " },
    "INVALID_REQUEST: modelRef": { modelRef: "" },
  };
  for (const [code, fields] of Object.entries(refusals))
    await expect(window.send("hello", fields)).rejects.toThrow(code);

  const { sessionId, requestId } = await window.run("crash is an ordinary word");
  // The same request id again: `accept` returns at once without a reply, so there is nothing to
  // await here.
  window.port.postMessage(chatRequest("hello", { requestId }));
  await window.query({ type: "chat-session-archive", sessionId }, "chat-session-archive-result");
  await expect(window.send("hello", { sessionId })).rejects.toThrow("SESSION_ARCHIVED");
  const { items } = await window.query({ type: "chat-session-list-get", requestId: "q" }, "chat-session-list-result");
  // Exactly one session is listed, so neither the refused requests nor the repeated one has left
  // another behind.
  expect(items).toMatchObject([{ sessionId }]);
});

// Trying again is only open while nothing of the answer has come: a busy model is asked 3 times,
// but just once if "Half" is already out. The last row never throws; its calls keep asking for
// another round until the 50th.
test.each([
  { what: "a model that stays busy", chunks: [], retryable: true, asked: 3, errorCode: "BUSY" },
  { what: "a failure after some text", chunks: [answer("Half")], retryable: true, asked: 1, errorCode: "BUSY" },
  { what: "calls without end", chunks: [call("read", {})], retryable: false, asked: 50, errorCode: "TOO_MANY_ROUNDS" },
])("$what fails the turn after $asked tries", async ({ chunks, retryable, asked, errorCode }) => {
  let tries = 0;
  const model = modelCalling();
  model.respond = async function* () {
    tries += 1;
    yield* chunks;
    if (retryable) throw new ModelError("Busy", { code: "BUSY", retryable });
  };
  const { window } = await signedInAgent({ model });
  await window.run("go");
  // The error is the last event but one, as the end of the turn still follows it.
  expect([tries, window.envelopes.at(-2)?.event]).toMatchObject([asked, { type: "RUN_ERROR", errorCode }]);
});

test("a retry goes on after what the failed turn has done, and says anew only what was cut off", async () => {
  const model = modelCalling();
  let hasFailed = false;
  model.respond = async function* ({ messages }) {
    const work = messages.flatMap(({ parts }) => parts);
    // The model asks for the command only while no tool result is among its messages. A retry that
    // lost the first turn's work would therefore run the command again.
    if (!work.some(({ type }) => type === "tool-result")) yield call("exec", { command: "echo refunded >> log.txt" });
    else {
      // If the cut-off text were handed back to the model, it would answer "Half an answer?" and
      // the check on the final answer would fail.
      if (hasFailed) yield answer(JSON.stringify(messages).includes("Half") ? "Half an answer?" : "Refunded, once.");
      else yield answer("Half");
      // The flag is set only after "Half" has gone out, so the first turn breaks off in mid-answer
      // and the retry runs through.
      if (!hasFailed) {
        hasFailed = true;
        throw new ModelError("Away", { code: "MODEL_CONNECTION_LOST", retryable: true });
      }
    }
  };
  const { home, window } = await signedInAgent({ model });
  const failed = await window.answer(await window.run("Refund order 7"));
  const { sessionId } = failed;
  // What it had written stays in view beside the failure.
  expect(window.envelopes.at(-1)).toMatchObject({
    sessionStatus: "failed",
    event: { finalAssistantMessageId: `${failed.turnId}:final` },
  });
  const { turnId, event } = await window.run(null, {
    sessionId,
    requestKind: "regenerate",
    regenerateFromTurnId: failed.turnId,
  });
  expect(event.type).toBe("SESSION_RECOMMENDATION_READY");

  const { messages, turns } = await window.snapshot(sessionId);
  // The retry takes the failed turn's place: one turn is left, under the new id, and the kept
  // messages are renamed to match.
  expect(turns).toMatchObject([{ turnId, status: "completed", actionResultsQueryEnabled: true }]);
  expect(messages.map(({ messageId }) => messageId).slice(1)).toEqual([`${turnId}:assistant`, `${turnId}:final`]);
  expect(answerIn(storedThread(messages), turnId)).toBe("Refunded, once.");
  const log = join(companyFolderIn(home), "sessions", `${sessionId}`, "log.txt");
  // A single line proves that the command ran once over both turns.
  expect(readFileSync(log, "utf8")).toBe("refunded\n");
  expect(JSON.stringify(messages)).not.toContain(failed.turnId);
});

test.each(["stop", "kill"])("after a %s, the model hears which call may have been carried out", async (how) => {
  // The first command writes its line and then sleeps, so the log appears while the call is still
  // under way. The second hasn't begun by then.
  const commands = ["echo refunded >> log.txt; sleep 9", "echo never"];
  const model = modelCalling(...commands.map((command): [string, { command: string }] => ["exec", { command }]));
  const { agent, home, window } = await signedInAgent({ model });
  const asked = await window.run("Refund order 7");
  const { sessionId } = asked;
  const answers = usualAnswersTo(asked).map(({ cardId }) => ({ cardId, actionId: "allow_once" }));
  await window.send(null, { ...answerFieldsFor(asked), answers });
  const log = join(companyFolderIn(home), "sessions", sessionId, "log.txt");
  await expect.poll(() => existsSync(log)).toBe(true);
  if (how === "stop") await window.control("session", "stop", { id: sessionId });
  else agent.kill();
  // After a kill, a new agent on the same home settles what was left running. After a stop, the
  // same window can simply be asked.
  const after = how === "stop" ? window : (await signedInAgent({ home })).window;
  const parts = (await after.snapshot(sessionId)).messages.flatMap((message) => message.parts);
  // The notes come in the order of the calls: the first may have done its work, the second surely
  // hasn't.
  expect(parts.flatMap((part) => (part.type === "tool-result" ? Object(part.output).note : []))).toEqual([
    NOTES.cutOff,
    NOTES.notBegun,
  ]);
});

test.each([
  {
    what: "after a long remark, what the last step brought",
    last: [answer("You have lost 312 EUR.")],
    result: "You have lost 312 EUR.",
  },
  { what: "after work without a word, its files", last: [], result: "orders.csv" },
])("thread and inbox tell the same result: $what", async ({ last, result }) => {
  const model = modelCalling();
  // The opening remark runs to about 350 characters, because its second sentence is repeated 20
  // times. It must not be taken for the result, although it is the longest text of the turn.
  const steps = [
    [
      answer(`I'll first look at the orders. ${"Then I compare. ".repeat(20)}`),
      call("write", { path: "orders.csv", content: "7" }),
    ],
    [call("read", { path: "orders.csv" })],
    last,
  ];
  model.respond = async function* () {
    yield* steps.shift() ?? [];
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("What did I lose?");
  const { messages, turns } = await window.snapshot(sessionId);
  expect(liveThread(window.envelopes)).toEqual(storedThread(messages));
  // The turn names its final message even when the model closes without a word. The text is then
  // empty, and the inbox falls back on the file's name.
  const named = messages.find(({ messageId }) => messageId === turns[0]?.finalAssistantMessageId);
  expect(named).toMatchObject({
    parts: [{ type: "text", text: last.length > 0 ? result : "" }],
    metadata: { turnArtifacts: [{ fileName: "orders.csv" }] },
  });
  expect(
    messages
      .slice(1)
      .flatMap(({ parts }) => parts.map(({ type }) => type))
      .join(),
  ).toBe("text,tool-call,tool-result,tool-call,tool-result,text");
  expect(await window.control("inbox", "list", { scope: "all" })).toMatchObject({
    data: { items: [{ description: result }] },
  });
});

test("after a compaction the model gets earlier turns as a summary, while the user keeps them", async () => {
  const model = modelCalling();
  model.respond = async function* ({ messages, summary }) {
    // The first turn sends one message. The second would send three (question, answer, question),
    // which overflows and forces the compaction.
    if (messages.length > 2) throw new ModelError("Too long", { code: "CONTEXT_OVERFLOW" });
    // Echoing the summary makes the answer show what the model was given of the earlier turn.
    yield answer(summary ?? "First answer");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("First question");
  const { turnId } = await window.run("Second question", { sessionId });
  const { messages, turns } = await window.snapshot(sessionId);
  expect(answerIn(storedThread(messages), turnId)).toBe("user: First question\nassistant: First answer");
  expect(turns).toHaveLength(2);
});

// Each `sign` reads the sequence numbers in order of arrival. 1, 2, 4 is a gap, as 4 stands in
// third place; 1, 2, 1 is a new epoch, as a 1 comes after the start.
test.each([
  { word: "gap", sign: (seqs: number[]) => seqs.some((seq, index) => seq > index + 1) },
  { word: "epoch", sign: (seqs: number[]) => seqs.lastIndexOf(1) > 0 },
  {
    word: "break",
    // After the break the last number equals the count of envelopes, as in 1 to 5 for five: what
    // was missed has been sent later, and not twice.
    sign: (seqs: number[], all: string) => /DISCONNECTED.*RESUMED/.test(all) && seqs.at(-1) === seqs.length,
  },
  { word: "resync", sign: (_seqs: number[], all: string) => all.includes("chat-resync-required") },
])("the played fault $word shows in the stream, and the store has the whole text", async ({ word, sign }) => {
  const { window } = await signedInAgent({ faults: "1" });
  const { sessionId, turnId } = await window.run(word);
  // Control events are left out, since the signs compare a number with its place in the list.
  const seqs = window.envelopes.filter(({ event }) => !isStreamControlEvent(event)).map(({ seq }) => seq);
  expect(sign(seqs, JSON.stringify(window.messages.all))).toBe(true);
  expect(answerIn(storedThread((await window.snapshot(sessionId)).messages), turnId)).toMatch(
    /^Here is.*connected\._$/s,
  );
});

test("the played crash leaves the text so far, interrupted", async () => {
  const { agent, home, window } = await signedInAgent({ faults: "1" });
  // This refusal is thrown before the request is admitted, so no turn comes of it.
  await expect(window.send("refuse")).rejects.toThrow("PLAYED_REFUSAL");
  const { sessionId } = await window.send("crash");
  expect(await agent.exited).toBe(9);
  await window.closed;
  const { messages, detail } = await (await signedInAgent({ home })).window.snapshot(sessionId);
  // What the window had seen when the process died and what the next agent finds in the store must
  // be the same text.
  expect([storedThread(messages), detail.status]).toEqual([liveThread(window.envelopes), "interrupted"]);
});

test("a session's earlier turns are read once, however many steps later turns take", async () => {
  const model = modelCalling();
  let steps = 0;
  model.respond = async function* () {
    yield ++steps % 5 === 0 ? answer("Done") : call("todo_write", { goal: "Sum up", items: [] });
  };
  const { window } = await signedInAgent({ model });
  const { sessionId, turnId } = await window.run("One");
  // Spying begins after the first turn, so only the reads made for later turns count. The second
  // turn reads the first one's messages, and the third must reuse them.
  const read = vi.spyOn(MessageTable.prototype, "ofTurns");
  onTestFinished(() => read.mockRestore());
  for (const text of ["Two", "Three"]) await window.run(text, { sessionId });
  expect(read.mock.calls.filter(([turns]) => turns.some(({ id }) => id === turnId))).toHaveLength(1);
});

test("a sub-agent's calls don't read its parent's session anew", async () => {
  const model = modelCalling();
  const fetching = call("web_fetch", { url: "http://localhost:1" });
  // Parent and child draw from one list, which works because the parent waits for its child: "Hi"
  // ends the first turn, the spawn opens the second, and the three fetches are the child's. After
  // that both get "Done".
  const steps = [answer("Hi"), call("spawn_agent", { description: "Look" }), fetching, fetching, fetching];
  model.respond = async function* () {
    yield steps.shift() ?? answer("Done");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId, turnId } = await window.run("One");
  const read = vi.spyOn(MessageTable.prototype, "ofTurns");
  onTestFinished(() => read.mockRestore());
  await window.run("Two", { sessionId });
  expect(read.mock.calls.filter(([turns]) => turns.some(({ id }) => id === turnId))).toHaveLength(1);
});

test("a window is told in its own language that a model can't be had", async () => {
  const { window } = await signedInAgent();
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  await window.control("model", "list", {});
  const gone = { modelRef: "gone", modelDisplayName: "Gone" };
  // The name in the message can only come from the request's `modelDisplayName`, as its `modelRef`
  // matches no model.
  await expect(window.send("Hello", gone)).rejects.toThrow("模型 Gone 不可用");
});
