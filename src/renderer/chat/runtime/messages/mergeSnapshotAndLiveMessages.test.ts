import { expect, test } from "vitest";
import { idleExecutionTimer } from "../state/executionTimer.ts";
import { type MergedSnapshot, mergeSnapshotAndLiveMessages } from "./mergeSnapshotAndLiveMessages.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

const NO_APPROVALS = new Map();
const text = (content: string): UiMessagePart => ({ type: "text", content });
const work = (...parts: UiMessagePart[]): UiMessage => ({ id: "t:assistant", role: "assistant", turnId: "t", parts });

function merge(live: UiMessage[], messages: UiMessage[], fields: Partial<MergedSnapshot> = {}) {
  const snapshot = {
    messages,
    executionByTurnId: new Map([["t", idleExecutionTimer]]),
    finalizationsByTurnId: new Map(),
    cursor: { streamEpoch: "e", atSeq: 10 },
    isPreferred: false,
  };
  return mergeSnapshotAndLiveMessages(live, { ...snapshot, ...fields }, NO_APPROVALS);
}

test("a message being written keeps its live text and takes the snapshot's news, the same object each time", () => {
  const call = { type: "tool-call", toolCallId: "c", status: "running", arguments: '{"q":1}' } as const;
  const answered = { type: "tool-result", toolCallId: "c", toolName: "request_user_waiting" } as const;
  const live = work(call, text("Half and more"));
  const stored = work({ ...call, status: "failed", arguments: "{}", conditionArguments: null }, answered, text("Half"));
  const [merged] = merge([live], [stored]);
  expect(merged?.parts).toEqual([
    { ...call, status: "failed", arguments: "{}", conditionArguments: '{"q":1}' },
    text("Half and more"),
    answered,
  ]);
  expect(merge([live], [stored])[0]).toBe(merged);
  expect(merge([live], [work(call)])[0]).toBe(live);

  // The events that this snapshot tells of are still on their way.
  const ahead = work(call, text("Half and more than that"));
  expect(merge([live], [ahead])[0]).toBe(ahead);

  const finalizationsByTurnId = new Map([["t", { finalAssistantMessageId: null, status: "completed" } as const]]);
  expect(merge([live], [stored], { finalizationsByTurnId })[0]).toBe(stored);
});

test("live messages that the snapshot lacks stay at the end, unless their turn was dropped before it was taken", () => {
  const streamed = (id: string, atSeq: number, turnId = id): UiMessage => ({
    id,
    role: "assistant",
    turnId,
    openedAt: { streamEpoch: "e", atSeq },
    parts: [],
  });
  const live: UiMessage[] = [
    { id: "stored once", messageId: "stored once", role: "assistant", turnId: "gone", parts: [] },
    streamed("dropped", 3),
    streamed("of a listed turn", 9, "t"),
    { id: "just sent", role: "user", parts: [] },
    streamed("newer", 11),
  ];
  expect(merge(live, [work()]).map(({ id }) => id)).toEqual(["t:assistant", "of a listed turn", "just sent", "newer"]);
});
