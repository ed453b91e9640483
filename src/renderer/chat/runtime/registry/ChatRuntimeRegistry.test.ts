import type { ChatEventMessage } from "@korvane/protocol";
import {
  makeEnvelope,
  makeSessionDetail,
  REQUEST_ID,
  recordedTurns,
  SESSION_ID,
  START_TIME,
  TURN_ID,
  TurnRecorder,
} from "@korvane/protocol/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";

function setUp() {
  const transport = createPlayedTransport();
  const log = createRecordingLogger();
  const registry = new ChatRuntimeRegistry(transport, { log, now: () => 0 });
  const routed: ChatEventMessage[] = [];
  registry.onRoutedEvent((envelope) => routed.push(envelope));
  const runtime = registry.createDraftRuntime();
  runtime.claimPendingRequest(REQUEST_ID);
  return { registry, runtime, routed, log, deliver: transport.deliver };
}

const piece = (fields?: Partial<ChatEventMessage>) =>
  makeEnvelope({ type: "TEXT_MESSAGE_CONTENT", messageId: "m", delta: "x", content: "x" }, fields);
/** The history keeps a piece without the text before it. */
const asKept = ({ event, ...envelope }: ChatEventMessage) => ({
  ...envelope,
  event: event.type === "TEXT_MESSAGE_CONTENT" ? { ...event, content: "" } : event,
});
const runStart = () => new TurnRecorder().start().envelopes;

test("a new chat learns its session from its first event, and later requests of the session find it", () => {
  const { registry, runtime, deliver } = setUp();
  expect(registry.getRuntimeBySessionId(SESSION_ID)).toBeUndefined();
  deliver(...recordedTurns.question().slice(0, -3));
  expect(registry.getOrCreateSessionRuntime(SESSION_ID)).toBe(runtime);
  const { requestId, activeRequestId } = runtime.getSnapshot();
  expect([requestId, activeRequestId]).toEqual([REQUEST_ID, "req_waiting_1748851260000"]);
  expect(registry.getRuntimeByRequestId("req_waiting_1748851260000")).toBe(runtime);
});

test("the state is published before the runtime's listeners hear, and they before the registry's", () => {
  const { registry, runtime, deliver, log } = setUp();
  const heard: string[] = [];
  registry.onRoutedEvent(() => heard.push("registry"));
  runtime.events.onChatEvent(() => {
    heard.push(`runtime at ${runtime.getSnapshot().state.control.lastSeq}`);
    throw new Error("A view's bug");
  });
  runtime.subscribe((snapshot) => heard.push(`snapshot ${snapshot === runtime.getSnapshot()}`));
  deliver(piece({ seq: 4 }));
  expect(heard).toEqual(["snapshot true", "runtime at 4", "registry"]);
  expect(log.lines.filter(({ level }) => level === "error")).toHaveLength(1);
});

test("events of nobody, of two runtimes at once, or of a second session are dropped", () => {
  const { registry, routed, deliver } = setUp();
  registry.getOrCreateSessionRuntime("session-2");
  deliver(piece({ requestId: "other" }), piece({ sessionId: "session-2" }), piece(), piece({ sessionId: "session-3" }));
  expect(routed).toEqual([piece()]);
});

test.each(Object.entries(recordedTurns))("%s, heard twice, is folded once", (_, record) => {
  const [once, twice] = [setUp(), setUp()];
  once.deliver(...record());
  twice.deliver(...record().flatMap((envelope) => [envelope, envelope]), ...record());
  expect(twice.runtime.getSnapshot()).toEqual(once.runtime.getSnapshot());
  expect(twice.runtime.getSnapshot().activeRequestId).toBeNull();
  expect(twice.runtime.events.getRoutedEventHistory()).toEqual(
    record()
      .filter(({ eventId }) => eventId)
      .map(asKept),
  );
});

test("it remembers the last 2000 events, and none that has no identity", () => {
  const { runtime, routed, deliver } = setUp();
  const pieces = Array.from({ length: 2001 }, (_, index) => piece({ seq: index + 1 }));
  deliver(...pieces);
  expect(runtime.events.getRoutedEventHistory()).toEqual(pieces.slice(1).map(asKept));
  const anonymous = { ...piece({ seq: 9 }), streamEpoch: undefined };
  deliver(piece({ seq: 2 }), piece({ seq: 1 }), anonymous, anonymous);
  expect(routed.slice(2001).map(({ seq }) => seq)).toEqual([1, 9, 9]);
});

test("tool events have a history of their own", () => {
  const { runtime, deliver } = setUp();
  deliver(...recordedTurns.plain());
  const types = runtime.events.getToolEventHistory().map(({ event }) => event.type);
  expect(types).toEqual(["TOOL_CALL_START", "TOOL_CALL_ARGS", "TOOL_CALL_END", "TOOL_CALL_RESULT"]);
});

test("a request that has ended can't start again, and late or passive events don't make one active", () => {
  const { runtime, routed, deliver } = setUp();
  runtime.interruptActiveRequest(REQUEST_ID);
  const childNews = makeEnvelope(
    { type: "CUSTOM", name: "SUB_AGENT_STATUS", value: null },
    { requestId: "old", seq: 3 },
  );
  deliver(...runStart(), piece({ seq: 2 }), childNews);
  expect(routed.map(({ seq }) => seq)).toEqual([2, 3]);
  expect(runtime.getSnapshot()).toMatchObject({
    activeRequestId: null,
    state: { control: { sessionStatus: "interrupted" } },
  });
});

test("approval cards that come again after their answer reach nobody", () => {
  const { runtime, routed, deliver } = setUp();
  const asked = recordedTurns.approval().slice(0, 5);
  deliver(...asked);
  runtime.dismissWaiting("tool-action:1");
  const snapshot = runtime.getSnapshot();
  deliver(...asked.slice(-1).map((envelope) => ({ ...envelope, eventId: "again" })));
  expect(runtime.getSnapshot()).toBe(snapshot);
  expect(routed).toEqual(asked);
});

test("a break in the stream shows, and isn't an event of any request", () => {
  const { runtime, routed, deliver } = setUp();
  const before = runtime.getSnapshot();
  deliver(makeEnvelope({ type: "STREAM_DISCONNECTED", streamEpoch: "e", resumeAfterSeq: 0 }));
  const stream = { status: "disconnected", streamEpoch: "e", resumeAfterSeq: 0 };
  expect(runtime.getSnapshot()).toEqual({ ...before, state: { ...before.state, stream } });
  expect([routed.length, runtime.events.getRoutedEventHistory().length]).toEqual([1, 0]);
});

test("a claim can be undone until the agent is heard", () => {
  const { runtime, deliver } = setUp();
  deliver(...recordedTurns.error());
  const before = runtime.getSnapshot();
  runtime.releasePendingRequest(runtime.claimPendingRequest("second"));
  expect(runtime.getSnapshot()).toEqual(before);

  runtime.claimPendingRequest("third");
  deliver(piece({ requestId: "third", seq: 99 }));
  runtime.releasePendingRequest("third");
  expect(runtime.getSnapshot().activeRequestId).toBe("third");
});

test("a refusal ends its request and reaches the error listeners", () => {
  const { runtime, routed, deliver } = setUp();
  const listener = vi.fn();
  runtime.events.onChatError(listener);
  const error = { code: "AGENT_NOT_READY", message: "Away", retryable: true };
  deliver({ type: "chat-error", requestId: REQUEST_ID, error }, ...runStart());
  expect(runtime.getSnapshot()).toMatchObject({
    activeRequestId: null,
    state: { runError: { errorCode: error.code } },
  });
  expect([listener.mock.calls.length, routed.length]).toEqual([1, 0]);

  runtime.claimPendingRequest(REQUEST_ID);
  deliver(...runStart());
  expect(runtime.getSnapshot().state).toMatchObject({ activeTurnId: TURN_ID, runError: null });
});

test.each([0, 3, 99])("a request refused as busy leaves the run as it is, with %i of its events between", (between) => {
  const [undisturbed, { runtime, deliver }] = [setUp(), setUp()];
  const heard = recordedTurns.plain().slice(0, 2 + between);
  const listener = vi.fn();
  runtime.events.onChatError(listener);
  undisturbed.deliver(...heard);
  deliver(...heard.slice(0, 2));
  runtime.claimPendingRequest("second");
  const error = { code: "SESSION_BUSY", message: "Busy", retryable: true };
  deliver(...heard.slice(2), { type: "chat-error", requestId: "second", error });
  expect(runtime.getSnapshot()).toEqual(undisturbed.runtime.getSnapshot());
  expect(listener).toHaveBeenCalledOnce();
});

test.each([
  [true, REQUEST_ID],
  [false, null],
])("after a stop with accepted %s, the mark is %s", (accepted, mark) => {
  const { runtime, deliver } = setUp();
  runtime.markCancelRequested(REQUEST_ID);
  deliver({ type: "chat-cancel-result", requestId: REQUEST_ID, accepted, updatedAt: START_TIME });
  expect(runtime.getSnapshot().cancelRequestedRequestId).toBe(mark);
});

test("stopRun prefers the session's runtime", () => {
  const { registry, runtime } = setUp();
  const stopped: string[] = [];
  expect(registry.stopRun({ requestId: REQUEST_ID })).toBe(false);
  runtime.setStopHandler(() => stopped.push("request"));
  registry.getOrCreateSessionRuntime("s").setStopHandler(() => stopped.push("session"));
  const targets = [
    { sessionId: " s ", requestId: REQUEST_ID },
    { sessionId: "x", requestId: REQUEST_ID },
    { sessionId: " " },
  ];
  expect(targets.map((target) => registry.stopRun(target))).toEqual([true, true, false]);
  expect(stopped).toEqual(["session", "request"]);
});

test("a newer snapshot ends a turn whose end was missed, and its waiting", () => {
  const { runtime, deliver } = setUp();
  deliver(...recordedTurns.question().slice(0, 4));
  const waiting = runtime.getSnapshot();
  const finalizations = new Map([[TURN_ID, { finalAssistantMessageId: null, status: "interrupted" as const }]]);
  const detail = makeSessionDetail({ status: "interrupted" });
  runtime.recoverTerminalSnapshot(detail, 4, new Map(), finalizations);
  runtime.recoverTerminalSnapshot({ ...detail, status: "in_progress" }, 9, new Map(), finalizations);
  runtime.recoverTerminalSnapshot(detail, 9, new Map(), new Map());
  expect(runtime.getSnapshot()).toBe(waiting);

  runtime.recoverTerminalSnapshot(detail, 9, new Map(), finalizations);
  expect(runtime.getSnapshot()).toMatchObject({
    activeRequestId: null,
    state: {
      control: { sessionStatus: "interrupted", canSend: true, lastSeq: 9 },
      execution: { status: "cancelled", settledAt: detail.updatedAt },
      activeTurnId: null,
      waitingId: null,
      finalizationsByTurnId: finalizations,
    },
  });
});

test("misuse is refused by name", () => {
  const { registry } = setUp();
  const draft = registry.createDraftRuntime();
  expect(() => registry.createPendingRuntime(REQUEST_ID)).toThrow(
    `A chat runtime already exists for request ${REQUEST_ID}`,
  );
  expect(() => draft.claimPendingRequest(REQUEST_ID)).toThrow(
    `request ${REQUEST_ID} belongs to a different chat runtime`,
  );
  draft.releaseUnclaimedDraft();
  expect(() => draft.claimPendingRequest("new")).toThrow("cannot claim a released draft runtime");
});

test("a disposed registry knows and hears nothing", () => {
  const { registry, runtime, routed, deliver } = setUp();
  registry.dispose();
  runtime.claimPendingRequest("late");
  deliver(piece({ requestId: "late" }));
  expect([routed, registry.getRuntimeByRequestId(REQUEST_ID)]).toEqual([[], undefined]);
});

test("the log tells of a retry and its end, and holds nothing that was said", () => {
  const { registry, log, deliver } = setUp();
  deliver(
    ...recordedTurns.rough(),
    ...recordedTurns.plain().map((envelope) => ({ ...envelope, eventId: `${envelope.seq}` })),
  );
  expect(log.lines.filter(({ level }) => level === "info")).toMatchObject([
    { message: "[chat-model-retry] status received", details: [{ retryNumber: 1, maxRetries: 2 }] },
    { message: "[chat-model-retry] status cleared", details: [{ reason: "text_output" }] },
  ]);
  registry.dispose();
  expect(JSON.stringify(log.lines)).not.toMatch(/orders|hose/i);
});

test("the log tells of a second's events in one entry, in which a gap shows", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { log, deliver } = setUp();
  deliver(...[1, 2, 3, 5].map((seq) => piece({ seq })));
  expect(log.lines).toEqual([]);
  vi.advanceTimersByTime(1000);
  const line = expect.stringMatching(/^TEXT_MESSAGE_CONTENT 1-3, TEXT_MESSAGE_CONTENT 5 \{"requestId":/);
  expect(log.lines).toEqual([{ level: "debug", message: "[chat-agui] received", details: [line] }]);
  expect(vi.getTimerCount()).toBe(0);
});
