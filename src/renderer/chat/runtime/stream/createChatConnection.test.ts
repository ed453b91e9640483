import type { ChatEventMessage, ChatRunEventBody } from "@korvane/protocol";
import { makeApprovalPart, makeEnvelope, SESSION_ID } from "@korvane/protocol/testing";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ChatClient } from "../client/ChatClient.ts";
import { ChatRuntimeRegistry } from "../registry/ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "../registry/playedTransport.fixture.ts";
import { type ChatConnectionOptions, createChatConnection } from "./createChatConnection.ts";

function setUp() {
  const transport = createPlayedTransport();
  const registry = new ChatRuntimeRegistry(transport, { log: createRecordingLogger() });
  const runtime = registry.getOrCreateSessionRuntime(SESSION_ID);
  const onResync = vi.fn();
  /** A client that holds the empty message "m" as of event 4 of epoch "e1". */
  function connect(options: ChatConnectionOptions = {}) {
    const connection = createChatConnection({ runtime, sendRequest: () => {} }, () => SESSION_ID, {
      cursor: { streamEpoch: "e1", afterSeq: 4 },
      onResync,
      ...options,
    });
    return new ChatClient(connection, {
      messages: [{ id: "m", role: "assistant", parts: [] }],
      sessionGenerating: true,
    });
  }
  return { runtime, deliver: transport.deliver, onResync, connect };
}

const at = (seq: number, event: ChatRunEventBody, streamEpoch = "e1") => makeEnvelope(event, { seq, streamEpoch });
const piece = (seq: number, streamEpoch = "e1", messageId = "m") =>
  at(seq, { type: "TEXT_MESSAGE_CONTENT", messageId, delta: `${seq} `, content: "unread" }, streamEpoch);
const resumed = (baselineSeq: number, streamEpoch = "e1") =>
  at(1, { type: "STREAM_RESUMED", streamEpoch, recovery: "replay", baselineSeq });
const textOf = (client: ChatClient) => Object(client.getState().messages[0]?.parts[0]).content ?? "";

test.each<[string, ChatEventMessage[], string, number]>([
  ["old and repeated ones are dropped", [piece(4), piece(5), { ...piece(5), eventId: "other" }, piece(6)], "5 6 ", 0],
  ["a gap stops it", [piece(5), piece(7), piece(6), piece(9)], "5 ", 1],
  ["so does another epoch", [piece(5), piece(6, "e2"), piece(6)], "5 ", 1],
  ["and text of an unknown message", [piece(5, "e1", "unknown"), piece(6)], "", 1],
  ["and a failed stream", [at(4, { type: "STREAM_FAILED", reason: "cursor-expired" }), piece(5)], "", 1],
  ["a resumption moves it on, never back", [resumed(9), piece(10), resumed(2), piece(11)], "10 11 ", 0],
  ["also into another epoch", [resumed(1, "e2"), piece(2, "e2")], "2 ", 0],
])("the stream keeps its order: %s", (_name, envelopes, text, resyncs) => {
  const { connect, deliver, onResync } = setUp();
  const client = connect();
  client.follow();
  deliver(...envelopes);
  expect([textOf(client), onResync.mock.calls.length]).toEqual([text, resyncs]);
});

test("replay, history and live events meet without a seam, over several subscriptions", () => {
  const { connect, deliver, onResync } = setUp();
  deliver(piece(1, "e0"), piece(6), piece(7));
  const client = connect({ bootstrapEvents: [piece(5), piece(6)] });
  client.follow()();
  deliver(piece(8));
  expect(textOf(client)).toBe("5 6 7 ");
  client.follow();
  deliver(piece(9));
  expect([textOf(client), onResync.mock.calls.length]).toEqual(["5 6 7 8 9 ", 0]);
});

test("a client that catches up before it follows has every piece once, and its subscription finds what was lost", () => {
  const { connect, deliver, onResync } = setUp();
  deliver(piece(5), piece(6));
  const client = connect();
  client.catchUp();
  expect(textOf(client)).toBe("5 6 ");
  deliver(piece(7, "e1", "unknown"), piece(8));
  client.catchUp();
  expect(onResync).not.toHaveBeenCalled();
  client.follow();
  expect([textOf(client), onResync.mock.calls.length]).toEqual(["5 6 ", 1]);
});

test("an epoch that began while the client didn't follow isn't taken for an earlier one", () => {
  const { connect, deliver, onResync } = setUp();
  const client = connect();
  deliver(piece(1, "e2"));
  client.follow();
  expect(onResync).toHaveBeenCalledOnce();
});

test("a run that ends while nobody follows still frees the client, and an earlier run's end doesn't", () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const { runtime, connect, deliver } = setUp();
  const client = connect();
  const end = { type: "RUN_CANCELLED", runId: "r", threadId: SESSION_ID, presentationDisposition: "keep" } as const;
  deliver(at(5, end));
  runtime.claimPendingRequest("own");
  const request = { requestId: "own", payload: { text: "Hi", data: {}, modelRef: "auto" } };
  client.sendMessageConfirmed({ id: "u", content: "Hi" }, request);
  client.follow()();
  expect(() => client.sendMessageConfirmed({ id: "v", content: "Again" }, request)).toThrow("did not confirm");
  deliver({ type: "chat-error", requestId: "own", error: { code: "NO", message: "No", retryable: true } });
  expect(client.getState()).toMatchObject({ isLoading: false, messages: [{ id: "m" }, { id: "u" }] });
});

test("an approval of no turn gets a message of its own", () => {
  const { connect, deliver } = setUp();
  const client = connect();
  client.follow();
  vi.spyOn(console, "error").mockImplementation(() => {});
  const approval = makeApprovalPart();
  const event = { type: "CUSTOM", name: "action-approval-updated", value: { approval } } as const;
  deliver({ ...at(5, event), turnId: "" });
  expect(client.getState().messages).toMatchObject([{ id: "m", parts: [] }, { parts: [approval] }]);
});
