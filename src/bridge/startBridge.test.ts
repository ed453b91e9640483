/*
 * Tests the assembled bridge from the page's side, with a fake shell as the main process and a
 * recording object as the agent's port. `setUp` builds both: `tell` and `ready` play events of the
 * main process, while `deliver` hands over a port and returns the object that records what was
 * posted and speaks for the agent through `say`. Time is faked, so timeouts pass at once and
 * leftover timers can be counted. Promise callbacks still need a turn to run, hence the advances
 * by zero before chat errors are read.
 */
import { ActionOutcomeSummary, type ChatRequestMessage } from "@korvane/protocol";
import type { BridgeShell, Port } from "@korvane/shell/bridge";
import { mapValues } from "es-toolkit";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { startBridge } from "./startBridge.ts";

// Must come before `setUp`, since a timer started on the real clock could be neither advanced nor
// counted.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Names one port by its context's generation and its allocation id, a number written as text. The
 * runtime instance stays the same, so that only these two decide which port wins.
 */
const allocation = (contextLifecycleGeneration: number, allocationId = "1") => ({
  contextLifecycleGeneration,
  runtimeInstanceId: "r",
  allocationId,
});
/**
 * The input is the phrase that the queue test later looks for in the log.
 */
const chatRequest = (requestId: string) =>
  ({ type: "chat-request", requestId, sessionId: "s1", input: "private words" }) as ChatRequestMessage;
const notReady = (message: string) => ({ code: "AGENT_NOT_READY", message });

/** The bridge, with the main process and the agent played by the test. */
function setUp() {
  const listeners = new Map<string, (payload: unknown, port?: Port) => void>();
  // One-way calls only, each as the channel followed by its arguments. The first entry is the port
  // request that `startBridge` itself sends.
  const sent: unknown[][] = [];
  const log = createRecordingLogger();
  const shell: BridgeShell = {
    platform: "linux",
    expose: () => {},
    request: async (...call) => call,
    send: (...call) => void sent.push(call),
    listen(channel, listener) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    getFilePath: () => "",
  };
  const page = startBridge(shell, log);
  const tell = (channel: string, payload: unknown, port?: Port) => listeners.get(channel)?.(payload, port);
  const ready = (contextLifecycleGeneration: number, isReady = true) =>
    tell("agent:context-ready", { contextLifecycleGeneration, ready: isReady });

  function deliver(generation: number, allocationId = "1") {
    // `say` does nothing until the bridge attaches its listener. The handlers below change this
    // same object, so the test's reference sees each change.
    const agent = { got: [] as Record<string, never>[], closed: false, say: (_message: unknown) => {} };
    tell("agent:renderer-port", allocation(generation, allocationId), {
      on: (_event, listener) => Object.assign(agent, { say: listener }),
      off: () => Object.assign(agent, { say: () => {} }),
      // Cloned as a real port would do it: a message with a function in it throws here, and later
      // changes to the sent object don't alter the record.
      postMessage: (message) => agent.got.push(structuredClone(message) as never),
      start: () => {},
      close: () => Object.assign(agent, { closed: true }),
    });
    // Returned even when the bridge refuses the port, which `closed` then tells. Queued messages
    // are posted during `tell`, so `got` already holds them.
    return agent;
  }

  const { agentAPI } = page;
  const chatErrors: unknown[] = [];
  agentAPI.chat.onError((message) => chatErrors.push(message));
  // A rejection becomes the resolved value, so that a test can compare it like an answer or leave
  // it unawaited without an unhandled rejection.
  const control = () =>
    agentAPI.control({ resource: "memory", action: "getFlags", params: {} }).catch((error) => error);
  return { page, agentAPI, sent, log, tell, ready, deliver, control, chatErrors };
}

describe("before the port exists", () => {
  test("requests wait in order, and are answered by id", async () => {
    const { agentAPI, page, deliver } = setUp();
    agentAPI.chat.subscribe("s1", { afterSeq: 0 });
    const renamed = page.dashboardTreeAPI.renameNode({ nodeId: " n1 ", name: "Sales" });
    agentAPI.chat.request(chatRequest("q1"));
    const agent = deliver(1);
    // The three calls have kept their order, and " n1 " has been trimmed to "n1".
    expect(agent.got).toMatchObject([{ afterSeq: 0 }, { payload: { params: { nodeId: "n1" } } }, { requestId: "q1" }]);

    // Echoes the request's payload, and with it the id by which the answer is matched. `ok: false`
    // turns it into a rejection.
    agent.say({
      event: "control.result",
      payload: { ...Object(agent.got[1]?.payload), ok: false, error: { message: "No such node" } },
    });
    await expect(renamed).rejects.toThrow(/^No such node$/);
  });

  test("a request that has timed out is never sent", async () => {
    const { agentAPI, control, deliver } = setUp();
    const failures = Promise.all([control(), agentAPI.chat.deleteSession("s1").catch((error) => error)]);
    // Both requests are still queued when their time runs out. The port that comes afterwards must
    // find the queue empty, or the agent would carry out something the page already counts as
    // failed.
    vi.advanceTimersByTime(30_000);
    expect(await failures).toMatchObject([{ code: "TIMEOUT" }, { message: "deleteSession timeout" }]);
    expect(deliver(1).got).toEqual([]);
  });

  test("a message that can't be posted fails alone", async () => {
    const { agentAPI, chatErrors, deliver } = setUp();
    // A function can't be cloned, so posting q1 throws while the queue is being emptied. The q2
    // behind it must still go out, and the transport must stay connected.
    agentAPI.chat.request({ ...chatRequest("q1"), data: { onDone: () => {} } });
    agentAPI.chat.request(chatRequest("q2"));
    expect(deliver(1).got).toMatchObject([{ requestId: "q2" }]);
    // The bridge's own error form follows a rejected promise, so it reaches the listener only
    // after this turn.
    await vi.advanceTimersByTimeAsync(0);
    expect([chatErrors, agentAPI.getTransportState()]).toMatchObject([[{ requestId: "q1" }], { status: "connected" }]);
  });

  test("the queue holds 100 of both kinds, and the log none of their words", async () => {
    const { agentAPI, control, chatErrors, log } = setUp();
    // Fifty rounds of one control and one chat request fill the shared queue to exactly 100.
    for (let count = 0; count < 50; count++) {
      void control();
      agentAPI.chat.request(chatRequest(`q${count}`));
    }
    // Number 101 is refused, but its error arrives asynchronously. The empty list right after it
    // therefore shows only that the first 100 were accepted.
    agentAPI.chat.request(chatRequest("last"));
    expect(chatErrors).toEqual([]);
    expect(await control()).toMatchObject(notReady("Pre-port request queue is full"));
    await vi.advanceTimersByTimeAsync(0);
    const error = { ...notReady("Pre-port request queue is full"), retryable: true };
    expect(chatErrors).toEqual([{ type: "chat-error", requestId: "last", sessionId: "s1", error }]);
    expect(JSON.stringify(log.lines)).not.toContain("private words");
  });
});

describe("a new generation", () => {
  test.each(["port first", "ready first"])("is usable with the %s", async (order) => {
    const { agentAPI, ready, deliver, control } = setUp();
    const old = deliver(1);
    const inFlight = control();
    ready(1, false);
    expect([await inFlight, await control()]).toMatchObject(Array(2).fill(notReady("Agent context is switching")));
    // While the context is switching, a further port of generation 1 is closed as well, although
    // its allocation 2 is higher than the 1 held before.
    expect([old.closed, deliver(1, "2").closed]).toEqual([true, true]);

    // The announcement and the port travel separately, so either may come first. The control
    // request is sent once both are there.
    if (order === "ready first") ready(2);
    const agent = deliver(2, "3");
    if (order === "port first") ready(2);
    void control();
    expect(agent.got).toHaveLength(1);
    expect(agentAPI.getTransportState()).toEqual({ status: "connected", ...allocation(2, "3") });
  });

  // Three ways for generation 3 to take over while requests wait for generation 2. The last one
  // has no announcement at all, so the port alone must empty the queue.
  test.each<[string, (bridge: ReturnType<typeof setUp>) => void]>([
    ["after not ready and ready", ({ ready }) => [ready(2, false), ready(3)]],
    ["after ready alone", ({ ready }) => ready(3)],
    ["when its port comes unannounced", () => {}],
  ])("never gets what was queued for the one before: %s", async (_way, switchCompany) => {
    const bridge = setUp();
    bridge.ready(1, false);
    bridge.ready(2);
    // Generation 2 is ready but has no port yet, so this and the chat request are held for it.
    const queued = bridge.control();
    bridge.agentAPI.chat.request(chatRequest("q1"));
    switchCompany(bridge);
    expect(bridge.deliver(3).got).toEqual([]);
    expect(await queued).toMatchObject({ code: "AGENT_NOT_READY" });
    await vi.advanceTimersByTimeAsync(0);
    expect(bridge.chatErrors).toMatchObject([{ requestId: "q1" }]);
  });

  test("whose context goes before it was ready leaves no port behind", () => {
    const { ready, deliver, control } = setUp();
    ready(1, false);
    // This port comes before its generation is announced as ready. When that context goes, the
    // port must go too, or the request sent after `ready(3)` would reach the wrong agent.
    const passing = deliver(2);
    ready(2, false);
    ready(3);
    void control();
    expect(passing).toMatchObject({ closed: true, got: [] });
    expect(deliver(3).got).toHaveLength(1);
  });

  test("stamps what waits for its port as its own, so that its agent takes it", () => {
    const { agentAPI, ready, deliver } = setUp();
    deliver(1);
    ready(2, false);
    ready(3);
    // The last port held was of generation 1 and none has come for 3, so the stamp has to come
    // from the announcement.
    agentAPI.chat.request(chatRequest("q1"));
    expect(deliver(3).got).toMatchObject([{ contextLifecycleGeneration: 3 }]);
  });

  test("takes a request that was refused here, and not one that the agent before it has answered", async () => {
    const { agentAPI, deliver } = setUp();
    const old = deliver(2);
    for (const id of ["answered", "unread"]) agentAPI.chat.request(chatRequest(id));
    // An answer ends the watch but leaves the stamp of 2 in place. `unread` gets no answer, so
    // losing the port fails it and removes its stamp.
    old.say({ type: "chat-error", requestId: "answered" });
    const agent = deliver(3);
    await vi.advanceTimersByTimeAsync(0);
    for (const id of ["answered", "unread"]) agentAPI.chat.request(chatRequest(id));
    // Sent again, `answered` still carries 2, while `unread` is stamped afresh with 3.
    expect(agent.got.map((message) => message.contextLifecycleGeneration)).toEqual([2, 3]);
  });
});

test.each<[string, string, (bridge: ReturnType<typeof setUp>) => void]>([
  ["is replaced", "AGENT_EXIT", ({ deliver }) => deliver(1, "2")],
  ["goes with its context", "AGENT_NOT_READY", ({ ready }) => ready(1, false)],
  ["leads to a degraded agent", "AGENT_NOT_READY", ({ tell }) => tell("agent:degraded", {})],
])("when the port %s, all that is open ends at once with %s", async (_way, code, losePort) => {
  const bridge = setUp();
  const { chat } = bridge.agentAPI;
  const agent = bridge.deliver(1);
  // History has no promise of its own for the page: even its failure comes as a result, with the
  // error inside.
  const history = new Promise((resolve) => chat.onHistoryResult(resolve));
  const asked = [bridge.control(), chat.getSnapshot("s1").catch((error) => error), history];
  chat.getHistory({ type: "chat-history-get", sessionId: "s1" });
  for (const id of ["running", "unread"]) chat.request(chatRequest(id));
  agent.say({ type: "chat-event", requestId: "running" });
  // Lets the sender note that `running` has begun. Without this turn the repeat below would be
  // watched like a new request and add a second chat error when the port is lost.
  await vi.advanceTimersByTimeAsync(0);
  chat.request(chatRequest("running"));
  losePort(bridge);
  expect(await Promise.all(asked)).toMatchObject([{ code }, { code }, { error: { code } }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.chatErrors).toMatchObject([{ requestId: "unread", error: { code, retryable: true } }]);
  // Whatever ends a request early must clear its timeout as well.
  expect(vi.getTimerCount()).toBe(0);
});

test("a question that can't be sent, or names no session, fails at once", async () => {
  const { agentAPI, ready } = setUp();
  // The blank id fails the check of the question itself; the list request below is well formed and
  // is refused because of the switching context.
  await expect(agentAPI.chat.getSessionDetail(" ")).rejects.toThrow("sessionId");
  ready(1, false);
  await expect(agentAPI.chat.getSessionList()).rejects.toMatchObject(notReady("Agent context is switching"));
});

describe("delivery", () => {
  test("only a higher allocation replaces the port", async () => {
    const { sent, deliver, control } = setUp();
    const first = deliver(1, "9");
    const inFlight = control();
    // An equal or lower allocation is turned away: the second 9 and the 8 are closed, and the
    // first port stays open.
    expect([deliver(1, "9").closed, deliver(1, "8").closed, first.closed]).toEqual([true, true, false]);
    // As text "10" would sort before "9", so this passes only if the ids are compared as numbers.
    deliver(1, "10");
    expect(await inFlight).toMatchObject({ code: "AGENT_EXIT", message: "Agent restarted" });
    // The repeated 9 is acknowledged again although its port was closed, whereas the 8 gets no
    // acknowledgement.
    expect(sent.slice(1)).toEqual(["9", "9", "10"].map((id) => ["agent:renderer-port-ack", allocation(1, id)]));
  });

  test("what a listener sends while the port is replaced goes out on the new one", () => {
    const { agentAPI, deliver } = setUp();
    deliver(1);
    // Removes itself first, so that the subscription is sent once however often the health
    // changes.
    const stop = agentAPI.onPortHealthChanged(() => {
      stop();
      agentAPI.chat.subscribe("s1");
    });
    expect(deliver(1, "2").got).toMatchObject([{ type: "chat-subscribe" }]);
  });

  test("a probe or failure notice for the held port is acknowledged, a probe for another asks for it", () => {
    const { sent, tell, deliver } = setUp();
    const agent = deliver(1);
    // Drops what starting and delivery have sent, leaving only the replies to the four notices
    // below.
    sent.length = 0;
    tell("agent:renderer-port-check", allocation(1));
    tell("agent:renderer-port-failed", allocation(1));
    tell("agent:renderer-port-check", allocation(1, "2"));
    tell("agent:renderer-port-check", allocation(0));
    // Four notices bring three replies: the check for generation 0, which is behind the held 1,
    // gets none.
    expect(sent.map(([channel]) => channel)).toEqual(
      ["ack", "ack", "request"].map((name) => `agent:renderer-port-${name}`),
    );
    expect(agent.closed).toBe(false);
  });

  test("a failed one stands until a port arrives, and so does the degraded state", async () => {
    const { agentAPI, tell, ready, deliver, control } = setUp();
    const queued = control();
    tell("agent:renderer-port-failed", allocation(3));
    // Announcing the generation as ready doesn't lift the failure, so the queued request ends with
    // it.
    ready(3);
    expect(await queued).toMatchObject(notReady("Agent connection failed"));
    expect(agentAPI.getTransportState().status).toBe("failed");
    tell("agent:degraded", {});
    expect(await control()).toMatchObject(notReady("Agent is in degraded state"));

    agentAPI.reconnectPort();
    // Allocation 2, as 1 is the one that failed. Its arrival ends the degraded state too.
    const agent = deliver(3, "2");
    void control();
    expect(agent.got).toHaveLength(1);
  });
});

test("a question about a session takes only its own answer, and fails with the agent's error", async () => {
  const { agentAPI, deliver } = setUp();
  const agent = deliver(1);
  const rated = agentAPI.chat.submitFeedback("s1", "t1", "up", [], "");
  // The empty last argument adds no value to the message, whereas the empty tag list is sent.
  expect(agent.got).toEqual([{ type: "chat-feedback-submit", sessionId: "s1", turnId: "t1", value: "up", tags: [] }]);
  const error = { code: "TURN_NOT_FOUND", message: "Gone", retryable: false };
  // Type and session fit but the turn is t2, so this must be passed over. The next one, for t1,
  // settles the question.
  agent.say({ type: "chat-feedback-submit-result", sessionId: "s1", turnId: "t2" });
  agent.say({ type: "chat-feedback-submit-result", sessionId: "s1", turnId: "t1", error });
  await expect(rated).rejects.toThrow(JSON.stringify(error));
  expect([agentAPI.getPortHealth().listeners, vi.getTimerCount()]).toEqual([1, 0]);
});

test("a turn's executions are checked, and logged without their content", async () => {
  const { agentAPI, deliver, log } = setUp();
  const agent = deliver(1);
  function askAndAnswer(totalCount: number) {
    const asked = agentAPI.chat.getTurnActionExecutions({ sessionId: " s1", turnId: "t1" });
    // Sets each count to 0, so that totalCount alone decides: 0 agrees with the others, 1
    // contradicts them.
    const summary = { ...mapValues(ActionOutcomeSummary.shape, () => 0), totalCount };
    // The request is posted before the call above returns, so the last message is the one to echo.
    // It brings the random requestId along, and the type after the spread replaces the request's.
    agent.say({
      ...agent.got.at(-1),
      type: "chat-turn-action-executions-result",
      summary,
      data: { note: "private words" },
    });
    return asked;
  }
  expect(await askAndAnswer(0)).toMatchObject({ sessionId: "s1", data: { note: "private words" } });
  await expect(askAndAnswer(1)).rejects.toThrow("getTurnActionExecutions received invalid response");
  expect(JSON.stringify(log.lines)).not.toContain("private words");
});

test("the draft handshake passes on well-formed requests only", () => {
  const { page, tell } = setUp();
  const heard: string[] = [];
  page.chatComposerDraftLifecycleAPI.onPrepare((requestId) => heard.push(requestId));
  // The first id is one character over the limit of 128, the second payload has a field too many,
  // and only the third passes.
  for (const payload of [{ requestId: "x".repeat(129) }, { requestId: "a", extra: 1 }, { requestId: "b" }])
    tell("chat:draft:prepare", payload);
  expect(heard).toEqual(["b"]);
});
