/*
 * Checks which lines a list of message parts turns into, first with handmade parts, then with
 * those of a real agent's run. The second table reads each run twice, from the stored messages and
 * from the streamed events, and expects the same lines from both. `linesOf` reduces the entries to
 * strings, so a row can be written as plain text.
 */
import { liveThread, type Thread } from "@korvane/agent-core/testing";
import { makeApprovalPart } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { startRealAgent } from "../../runtime/registry/realAgent.fixture.ts";
import { emptyToolPresentation } from "../../runtime/ToolPresentationContext.ts";
import { groupToolCalls } from "./groupToolCalls.ts";
import { cancelled, done, failed, makeCall } from "./toolCalls.fixture.ts";

/**
 * A group shows as its label alone, so its calls don't appear in the expected lines. Trimming
 * drops the space that an empty summary would leave.
 */
function linesOf(parts: readonly UiMessagePart[]): string[] {
  return groupToolCalls(parts, emptyToolPresentation).map((entry) =>
    entry.kind === "tool" ? `${entry.label} ${entry.summary}`.trim() : entry.label,
  );
}

/**
 * Makes a new call each time, completed unless other fields are given.
 */
const read = (fields: object = done) => makeCall("read", {}, fields);
const text: UiMessagePart = { type: "text", content: "Next" };

// Grouping shows in the wording: two reads in one group give "已操作文件 2 个", while reads kept apart
// give "已读取文件" twice, since a group of one is shown as its call.
test.each<[string, UiMessagePart[], string[]]>([
  ["a group runs while one of it does", [read(), makeCall("write"), makeCall("edit", {}, done)], ["正在操作文件 3 个"]],
  ["a group is done however its calls ended", [read(failed), read(cancelled)], ["已操作文件 2 个"]],
  [
    "another group parts a group",
    [read(), makeCall("web_fetch"), read()],
    ["已读取文件", "正在获取网页内容", "已读取文件"],
  ],
  ["text parts a group", [read(), text, read()], ["已读取文件", "已读取文件"]],
  [
    "silent calls, results and nameless calls don't",
    [read(), makeCall("todo_write"), makeCall("tool_bm_wait"), { type: "tool-result" }, { type: "tool-call" }, read()],
    ["已操作文件 2 个"],
  ],
  ["commands never group", [makeCall("exec"), makeCall("exec")], ["正在执行命令", "正在执行命令"]],
  ["only the exact spelling is silent", [makeCall("mcp_tool_search"), makeCall("TODO_WRITE")], ["正在执行 TODO_WRITE"]],
  [
    "a cancelled approval cancels its call",
    [
      makeCall("exec", {}, { toolCallId: "c" }),
      makeCall("exec"),
      makeApprovalPart({ toolCallId: "c", toolExecutionStatus: "cancelled" }),
    ],
    ["已取消执行命令", "正在执行命令"],
  ],
  [
    "a call that was stopped at work doesn't count as not done",
    [makeCall("exec", {}, { ...cancelled, isCutOff: true })],
    ["中途停止，可能已生效：正在执行命令"],
  ],
  [
    "a stored call may have only its input",
    [{ type: "tool-call", toolCallId: "c", toolName: "tool_read", input: { path: "a" } }],
    ["正在读取文件 a"],
  ],
])("%s", (_, parts, lines) => {
  // The parts are frozen, so writing to a field of one throws. Code that changes a call's status
  // or result has to work on a copy.
  expect(linesOf(parts.map((part) => Object.freeze(part)))).toEqual(lines);
});

/** Keeps of the streamed parts what the lines read. A result gets its tool's name from its call. */
function streamedParts(thread: Thread): UiMessagePart[] {
  // The thread's lists are joined in order, as grouping depends on which parts are neighbours.
  const shown = Object.values(thread).flat();
  return shown.map(({ type, id, name, text, status, output }): UiMessagePart => {
    if (type === "tool-call")
      return { type, toolCallId: id, toolName: String(name), arguments: text, status: String(status) };
    // Takes the first part with this id, so a call has to come before its result. The name matters
    // because a result is merged into its question only if its own tool name is that of the
    // waiting tool.
    const toolName = String(shown.find((part) => part.id === id)?.name);
    // Whatever is neither a call nor a result becomes an empty text, which still parts a group.
    return type === "tool-result" ? { type, toolCallId: id, toolName, output } : { type: "text", content: "" };
  });
}

// An empty list means that the run shows no line at all, as for calls of silent tools.
test.each([
  ["hello", ["已完成网页搜索 hello"]],
  ["files", ["已操作文件 8 个"]],
  ["ask", ["已收到用户确认 Which period should the report cover?：Last 7 days；Sales；Nothing else"]],
  [
    "approve",
    [
      "工具执行已完成 更新 SP 广告活动 广告活动：Steel flasks",
      "已取消工具执行 更新 SP 广告活动 广告活动：Garden hoses",
    ],
  ],
  ["todo", []],
  ["agents", []],
  ["alert", ["report_anomaly 已完成"]],
])("the agent's %s reads the same streamed and stored", async (word, lines) => {
  const { window } = await startRealAgent();
  const last = await window.run(word);
  // A run that stops to wait for the user must be answered before the snapshot is taken, or the
  // stored call would lack its outcome.
  if (last.event.type === "WAITING_REQUESTED") await window.answer(last);
  const { messages } = await window.snapshot(last.sessionId);
  // Blanks the content as `streamedParts` does, so neither side carries text into the comparison.
  const stored = messages.flatMap(({ parts }) => parts).map((part) => ({ ...part, content: "" }));
  expect(linesOf(stored)).toEqual(lines);
  expect(linesOf(streamedParts(liveThread(window.envelopes)))).toEqual(lines);
});
