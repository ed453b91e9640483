/*
 * Renders the whole replay through showReplay and reads back the text of its slots, so the joining
 * of stored and live calls and the choice of a result view are tested as the user sees them. Each
 * test sets the order of things by hand: events are emitted, and the history is answered or
 * failed, at a chosen moment. The masking of arguments is also tested directly on its functions.
 * The long table pairs a tool and a shape of data with the exact text that must appear.
 */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { callPart, resultPart, showReplay, slotText } from "./replay.fixture.tsx";
import { parseToolActionArguments, summarizeMaskedArguments } from "./toolActionArguments.ts";

const press = (name: string) => userEvent.click(screen.getByRole("button", { name }));
const start = (toolCallId: string) =>
  ({ type: "TOOL_CALL_START", toolCallId, toolCallName: "exec", status: "running", startedAt: "08:00" }) as const;

// The events come before the history is answered. The stored part still says running, so the live
// ending and result are laid over it, while the stored arguments stay because the events brought
// none.
test("a call that ends while the history loads has ended, with the arguments that were stored", async () => {
  const { emit, answerHistory } = showReplay();
  emit({ type: "TOOL_CALL_END", toolCallId: "a", status: "succeeded", endedAt: "08:01", durationMs: 1234 });
  emit({ type: "TOOL_CALL_RESULT", toolCallId: "a", messageId: "m", content: "Done" });
  const args = JSON.stringify({ toolName: "mcp:shop#send", arguments: { apiKey: "k1" } });
  await answerHistory(callPart("a", "tool_action", { arguments: args, startedAt: "08:00" }));
  // The header names the wrapped tool and not tool_action, shows 1234 ms as 1.2s and masks the
  // key. The s flag lets .* run across line breaks.
  expect(slotText("header")).toMatch(/mcp:shop#send.*Completed1\.2s08:0008:01.*"apiKey": "••••"/s);
  expect(slotText("result")).toBe("Done");
});

test("a history that can't be read says so, and is read again on request", async () => {
  const { answerHistory, failHistory } = showReplay();
  await failHistory();
  expect(screen.getByRole("alert")).toHaveTextContent("Could not load the tool calls.");
  // Retry asks for the history a second time. The fixture makes a new promise for each request, so
  // the answer below settles the second one.
  await press("Retry");
  await answerHistory(callPart("a", "exec"));
  expect(slotText("header")).toContain("Exec");
});

test("each request shows its call once, also one that comes later, and the user's steps hold over it", async () => {
  const { emit, answerHistory, focus } = showReplay();
  // Asked for while the history still loads. The id turn:b finds the stored b through its prefix
  // once the calls are there.
  focus("turn:b");
  await answerHistory(callPart("a", "exec"), callPart("b", "exec"), callPart("c", "exec"));
  expect(slotText("timeline")).toBe("2 / 3");
  // The step goes from b to a. When d arrives only the total grows: the request for b is spent and
  // doesn't pull the view back.
  await press("Previous tool call");
  emit(start("d"));
  expect(slotText("timeline")).toBe("1 / 4");
  // The same id counts as a new request, because focus makes a new request id each time.
  focus("turn:b");
  expect(slotText("timeline")).toBe("2 / 4");

  // No call e exists yet, so the request waits. The start event brings the call, and the replay
  // goes to it by index, which reads 5 / 5.
  focus("e");
  emit(start("e"));
  expect(slotText("timeline")).toBe("5 / 5");
  // Here the user steps on while f is still awaited, which spends the request. When f comes, the
  // position stays Real-time and doesn't become 6 / 6.
  focus("f");
  await press("Next tool call");
  emit(start("f"));
  expect(slotText("timeline")).toBe("Real-time");
});

test("results find their calls under other forms of the id, or stand at the end", async () => {
  const { answerHistory } = showReplay();
  // The result of lost comes first in the history, but calls are gathered before results are
  // joined, so it ends up behind a, with the query taken from its own answer. The result of
  // a:part:2 goes to a, since the part's number is ignored.
  await answerHistory(
    resultPart("lost", "web_search", { query: "flasks" }),
    callPart("a", "exec"),
    resultPart("a:part:2", "exec", "Found"),
  );
  expect(slotText("header")).toContain("flasks");
  await press("Previous tool call");
  expect([slotText("timeline"), slotText("result")]).toEqual(["1 / 2", "Found"]);
});

test("secrets are masked at any depth, and in arguments that can't be read as a whole", () => {
  const args = { accessToken: "s", page: { API_KEY: { a: 1 }, limit: 5 }, users: [{ password: "s" }] };
  // A key that names a secret hides its whole value, even an object, while limit beside it stays
  // readable.
  expect(parseToolActionArguments(JSON.stringify({ toolName: "t", arguments: args }))?.arguments).toEqual({
    accessToken: "••••",
    page: { API_KEY: "••••", limit: 5 },
    users: [{ password: "••••" }],
  });
  // In turn: cut off inside a string, cut off after a nested object, without the wrapper, encoded
  // twice, and encoded twice and cut off. In the first, hush stands behind an escaped quote, so a
  // mask that ended at the first quote character would show it.
  for (const text of [
    '{"toolName":"t","arguments":{"token":"a\\",hush","limit":5,"password":"hush',
    '{"arguments":{"credentials":{"user":"a","word":"hush"},',
    '{"token":"hush"}',
    JSON.stringify('{"cookie": "hush"}'),
    '"{\\"secret\\":\\"a,hush',
  ]) {
    // The lookahead rejects hush anywhere on the line, and the rest demands a mask, so an empty
    // summary doesn't pass either.
    expect(summarizeMaskedArguments(text)).toMatch(/^(?!.*hush).*••••/);
  }
});

const failed = { ok: false, errorText: "No stock" };
/**
 * The enum mixes a number with a string, and the items of tags say nothing about themselves; both
 * must still be listed.
 */
const schema = { type: "object", required: ["id"], properties: { id: { enum: [1, "a"] }, tags: { items: {} } } };
/**
 * The second entry has no relativePath and must not appear in the tree.
 */
const fileTree = [{ relativePath: "a.md", subdir: "", filename: "a.md" }, { filename: "lost" }];
/**
 * Labels are the ids in capitals, so an expected Y proves that the selected id y is shown by its
 * label.
 */
const card = { id: "q", title: "When?", options: ["x", "y"].map((id) => ({ id, label: id.toUpperCase() })) };
/**
 * Replaces the whole output, which resultPart otherwise wraps as { ok: true, data }.
 */
const whole = (output: unknown) => ({ output });

// After the expected text come fields laid over the stored result, then fields laid over the
// stored call. The expected text is that of neighbouring elements run together, hence no spaces
// between them. In the tool_get row b was asked for and so stands before a, while gone, which the
// answer lacks, adds nothing.
test.each<[tool: string, data: unknown, reads: string, result?: object, call?: object]>([
  ["exec", {}, "工具调用已取消", failed, { status: "cancelled" }],
  [
    "exec",
    { toolExecutionStatus: "unknown" },
    "This call was stopped midway. It may have taken effect all the same.",
    { ok: false },
    { status: "cancelled" },
  ],
  ["exec", { exitCode: 1 }, "No stock复制诊断", failed],
  ["exec", { exitCode: 0, stdout: " ", error: "Gone" }, "exit 0复制诊断Gone"],
  ["exec", { exitCode: null, stdout: "7\n", truncated: true }, "truncated复制输出7"],
  ["tool_search", { items: [{ name: "mcp:a#b", description: "Sends" }, { name: " " }] }, "mcp:a#bSendsMCP"],
  [
    "tool_get",
    { tools: { a: {}, b: { inputSchema: schema } } },
    'bInput schemarootobjectidRequiredenum: 1, "a"tagsitemsRaw JSONaRaw JSON',
    {},
    { input: { toolNames: ["b", "gone"] } },
  ],
  ["tool_action", null, 'ResultResult truncatedtruncated truea [0] "x"Raw JSON', whole({ truncated: true, a: ["x"] })],
  ["web_search", { results: [{ url: "https://a.test", description: "A shop" }, {}] }, "Searchhttps://a.testA shop"],
  ["web_fetch", { content: "# Prices" }, "Prices"],
  ["read", { path: "C:\\a\\b.pdf", kind: "pdf" }, "b.pdf已读取文件类型：pdf打开所在目录PDF 文件可在工作台中打开预览"],
  ["write", { path: "/a.txt", created: true, bytesWritten: 12 }, "a.txt已创建文件12 B打开所在目录"],
  ["read", ["a", "b"], "ab"],
  ["skill", { filename: "S.MD", content: "**Do**", name: "s", description: "d", fileTree }, "S.MDDo"],
  ["skill", { name: "Restock", description: "Orders", fileTree }, "RestockOrders文件根目录a.md"],
  [
    "request_user_waiting",
    { cards: [card], answers: [{ cardId: "q", selectedOptionIds: ["y"], freeText: " soon " }] },
    "ClarificationWhen?Ysoon",
  ],
  ["bm_screenshot", { screenshotPath: "/a.png", text: "Not shown" }, ""],
  [
    "bm_snapshot",
    { snapshot: { url: "http://a.test:81/", elements: [{ index: 0, role: "link" }] } },
    "当前页面a.test:81#0未命名元素链接",
  ],
  ["bm_list_tabs", { tabs: [{ title: "Shop", active: true }] }, "Shop当前标签"],
  ["bm_downloads", { downloads: [{ state: "done" }] }, "未命名文件done"],
  ["bm_navigate", {}, "已完成页面导航"],
  ["bm_evaluate", {}, "{}"],
  [
    "TOOL_DUNMERE_LIST_METRICS",
    { ok: true, data: { count: 250, items: [{ id: "a", trace: 1 }] } },
    "指标目录250 项标识a",
  ],
  [
    "dunmere_validate_request",
    { results: [{ canExecute: "true" }, { canExecute: true }] },
    "请求校验2 项状态未通过通过",
  ],
  [
    "dunmere_read_table",
    { tables: [{ name: "ads", columns: [{ type: [{ labelCn: "甲" }, 2] }] }] },
    "数据表结构ads1 项类型甲、2",
  ],
  ["dunmere_context_options", { contextOptions: { weekStart: "MON", currencies: [] } }, "查询上下文周起始日MON"],
  [
    "dunmere_get_asins_info",
    { marketplace: "US", asins: ["A", "B"], result: [] },
    "商品信息US · A、B0 项暂无可展示的数据",
  ],
  ["dunmere_sql_query", { emptyResult: true, previewRows: [{ a: 1 }] }, "查询结果1 项当前查询没有返回数据"],
  ["cron", { count: 1, tasks: [{ name: "Daily", days: [1, 2] }] }, "namedaysDaily1 · 2"],
  ["memory", { id: "m", about: { tags: { a: 1 } } }, "idmabouttags1 个字段"],
  ["other", null, "FirstText", whole([{ title: "First", text: "Text" }])],
])("%s with %j reads %s", async (tool, data, reads, result, call) => {
  // Rows that leave out result or call pass undefined here, for which the fixtures' default of no
  // extra fields steps in.
  await showReplay().answerHistory(callPart("a", tool, call), resultPart("a", tool, data, result));
  expect(slotText("result")).toBe(reads);
});

test("a table is sorted by value and filtered before it is cut", async () => {
  // Prices run from 0 to 2.95 in steps of 0.05, ten rows more than are drawn.
  const rows = Array.from({ length: 60 }, (_, index) => ({ price: index / 20 }));
  await showReplay().answerHistory(resultPart("a", "other", rows));
  const cells = () => [...document.querySelectorAll("td")].map(({ textContent }) => textContent);
  await press("按 price 排序");
  await press("按 price 排序");
  // The second press turns the order downwards. Had the rows been cut to 50 before sorting, the
  // highest price would be 49 / 20 = 2.45.
  expect([cells().length, ...cells().slice(0, 3)]).toEqual([50, "2.95", "2.9", "2.85"]);
  await userEvent.type(screen.getByLabelText("筛选结果"), "0.05");
  // In this order 0.05 is the 59th row and wasn't drawn before, so the filter must look at all 60.
  expect(cells()).toEqual(["0.05"]);
});

test("copied diagnostics hold no secret, and end at a cycle", async () => {
  // The setup puts a clipboard stub in place, which is read back below.
  const user = userEvent.setup();
  // One character longer than the 20,000 that are kept, so the cut and its mark both show.
  const output = { "private-key": "k", request: { accessToken: "t" }, text: "x".repeat(20_001), self: {} };
  // JSON.stringify throws on a cycle, so the copy has to replace this reference before it is
  // written.
  output.self = output;
  const { answerHistory } = showReplay();
  // Only a record in this process can hold a cycle; the text comes from `data`.
  await answerHistory(resultPart("a", "exec", null, { ...failed, output: Object.assign(output, { data: "No" }) }));
  await user.click(screen.getByRole("button", { name: "复制诊断" }));
  expect(JSON.parse(await navigator.clipboard.readText())).toEqual({
    "private-key": "[已脱敏]",
    request: { accessToken: "[已脱敏]" },
    text: `${"x".repeat(20_000)}… [已截断]`,
    self: "[循环引用]",
    data: "No",
  });
  await screen.findByRole("button", { name: "已复制" });
});

test("when the page reader fails, a query's pages are cut from the file's text", async () => {
  // A byte order mark, the header n and the numbers 0 to 249. Neither the mark nor the header may
  // count as a row, which leaves 250.
  const content = `\uFEFFn\n${Array.from({ length: 250 }, (_, index) => index).join("\n")}`;
  const { answerHistory } = showReplay({
    readCsvPage: vi.fn().mockRejectedValue(new Error("No")),
    readLocalText: async () => ({ content, truncated: false }),
  });
  // The preview has a single row, so three pages and 250 rows can only come from the file's text.
  await answerHistory(resultPart("a", "dunmere_sql_query", { filePath: "/q.txt", previewRows: [{ n: 0 }] }));
  // The wait is far longer than the default, and the test's own limit of 90 seconds is longer
  // still, so that a page that never comes fails here with the text that was looked for.
  await screen.findByText("1 / 3 页", undefined, { timeout: 60_000 });
  expect(slotText("result")).toContain("250 项");
}, 90_000);
