/*
 * Checks what the chat shows for stored messages and turns, with small messages made by the
 * helpers. The first test follows the status of calls whose result lies in their own message, in a
 * later one, or stands without any call. The second follows the records kept by turn id and the
 * files kept by final message id.
 */
import type { ChatMessage, ChatMessagePart, ToolCallPart } from "@korvane/protocol";
import { expect, test } from "vitest";
import { snapshotToUiMessages } from "./snapshotToUiMessages.ts";

const message = (turnId: string, parts: ChatMessagePart[], metadata?: ChatMessage["metadata"]): ChatMessage => ({
  messageId: `${turnId}:assistant`,
  turnId,
  role: "assistant",
  createdAt: "2025-06-02T08:00:00.000Z",
  parts,
  metadata,
});
const named = (toolCallId: string) => ({ partId: toolCallId, toolCallId, toolName: "web_search" });
const call = (id: string, status: ToolCallPart["status"] = "running"): ChatMessagePart => ({
  type: "tool-call",
  state: "input-streaming",
  status,
  ...named(id),
});
const result = (id: string, ok: boolean): ChatMessagePart => ({
  type: "tool-result",
  state: "output-available",
  ok,
  output: { data: { query: "shoes" } },
  ...named(id),
});

test("an open call takes the outcome of its own result before that of one that only looks alike", () => {
  // The first call stays cancelled although its result is ok, because an ended call is left alone.
  // The call b:tool:t2:7 fails through a result one message later, and "unanswered" finds no
  // result and keeps running.
  const { messages } = snapshotToUiMessages(
    [
      message("t1", [call("a:tool:t1:7", "cancelled"), result("a:tool:t1:7", true)]),
      message("t2", [call("b:tool:t2:7"), call("call_1"), result("call_1:part:2", true), call("unanswered")]),
      message("t3", [result("b:tool:t2:7", false)]),
    ],
    [],
  );
  const calls = messages.map(({ parts }) => parts.filter((part) => part.type === "tool-call"));
  expect(calls.map((own) => own.map(({ status }) => status))).toEqual([
    ["cancelled"],
    ["failed", "succeeded", "running"],
    ["failed"],
  ]);
  // The last message holds a result without a call, so this call is made from the result, with the
  // query read back from its output.
  expect(messages[2]?.parts[0]).toMatchObject({ arguments: '{"query":"shoes"}', conditionArguments: null });
});

test("a turn's records stand under both its ids, and its files under its final message, each once", () => {
  // The first letter is the artifact's id, so a-old and a-new are two versions of one file.
  const files = (...names: string[]) => ({
    turnArtifacts: names.map((fileName) => ({ artifactId: fileName[0], fileName })),
  });
  const thread = snapshotToUiMessages(
    [message("t1", [], files("a-old", "b")), message("t1", [], files("c", "a-new")), message("t2", [], files("d"))],
    [
      { turnId: "t1", logicalTurnId: "t0", mode: "plan", status: "interrupted", finalAssistantMessageId: "final" },
      { turnId: "t2", logicalTurnId: "t2", finalAssistantMessageId: "never" },
    ],
  );
  // The turn t2 has no status and thus no finalization, so its file d is left out although a final
  // message is named.
  expect([...thread.artifactsMap].map(([id, list]) => [id, list.map(({ fileName }) => fileName)])).toEqual([
    ["final", ["a-new", "b", "c"]],
  ]);
  expect([[...thread.planTurnIds], [...thread.finalizationsByTurnId.keys()]]).toEqual(Array(2).fill(["t1", "t0"]));
  // The keys run t1, t0, t2, since both ids of t2 are equal. Without the first, t1's record under
  // t0 and that of t2 remain.
  expect([...thread.executionByTurnId.values()].slice(1)).toMatchObject([
    { status: "cancelled", expanded: false },
    { status: "settled", expanded: true },
  ]);
});
