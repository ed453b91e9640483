import { expect, test } from "vitest";
import type { UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import { approval, call, result, text, thinking } from "../threadMessages.fixture.ts";
import { joinSubAgentRuns, type MessageBlock, toMessageBlocks } from "./toMessageBlocks.ts";

const spawn = (id: string) => [call(id, "spawn_agent"), result(id, "spawn_agent")];
const delta: UiMessagePart = { type: "STATE_DELTA" };

function blocksOf(...messages: UiMessagePart[][]): MessageBlock[] {
  const child = { title: "", status: "completed", subSessionId: undefined, iconIndex: 0 } as const;
  return joinSubAgentRuns(
    messages.map((parts) => toMessageBlocks(parts, ({ toolCallId = "" }) => ({ ...child, toolCallId }))),
  ).flat();
}

function inShort(block: MessageBlock): string {
  const members = Object.values(block).find(Array.isArray) ?? [];
  return [block.kind, ...members.map((member) => member.content ?? member.id ?? member.toolCallId)].join(" ");
}

test.each<[string, UiMessagePart[][], string[]]>([
  [
    "calls across a silent one and results",
    [
      [
        call("a", "read"),
        call("s", "todo_write"),
        result("a", "read"),
        call("b", "write"),
        text("x"),
        call("c", "read"),
      ],
    ],
    ["tools a b", "text", "tools c"],
  ],
  [
    "a question with its answer",
    [[call("q", "request_user_waiting"), result("q", "request_user_waiting")]],
    ["tools q q"],
  ],
  [
    "a search for tools between calls",
    [
      [
        call("a", "read"),
        call("s", "tool_search"),
        result("s", "tool_search"),
        call("g", "tool_get"),
        call("b", "read"),
      ],
    ],
    ["tools a", "tool-search s g", "tools b"],
  ],
  [
    "reasoning across hidden parts",
    [
      [
        thinking("one"),
        delta,
        call("s", "todo_write"),
        { type: "tool-result", toolCallId: "s" },
        thinking("two"),
        call("a", "read"),
        thinking("three"),
      ],
    ],
    ["reasoning one two", "tools a", "reasoning three"],
  ],
  ["reasoning after a blank piece of it", [[thinking(" "), thinking("shown")]], ["reasoning shown"]],
  ["children in a row, over two messages", [[...spawn("a"), delta, ...spawn("b")], spawn("c")], ["sub-agents a b c"]],
  ["children with text between", [[...spawn("a"), text("x"), ...spawn("b")]], ["sub-agents a", "text", "sub-agents b"]],
  [
    "an approval that names the end of a call's id",
    [[call("t:tool:1:a", "tool_action"), approval("a", "allowed")]],
    ["tools t:tool:1:a t:tool:1:a", "approval"],
  ],
  [
    "a pending approval that fits two calls",
    [[call("t:tool:1:a", "tool_action"), call("t:tool:2:a", "tool_action"), approval("a", "pending")]],
    ["tools t:tool:1:a t:tool:2:a"],
  ],
])("%s", (_case, messages, expected) => {
  expect(blocksOf(...messages).map(inShort)).toEqual(expected);
});
