/*
 * Checks the wording of one process line and the grouping of calls into timelines. The first table
 * builds a call with makeLineCall, describes it in English and in Chinese with no agent-supplied
 * presentation, and compares both texts. The second feeds message parts through the run functions
 * and flattens the outcome into short strings.
 */
import { expect, test } from "vitest";
import { bindTranslate } from "../../../i18n/i18n.ts";
import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { emptyToolPresentation } from "../../runtime/ToolPresentationContext.ts";
import { describeProcessLine } from "./describeProcessLine.ts";
import { collectProcessToolRun, groupProcessStages, isProcessToolRunStart } from "./processRuns.ts";
import { cancelled, done, failed, makeCall, makeLineCall } from "./toolCalls.fixture.ts";

const keywordFilter = { body: { campaignNegativeKeywordTextFilter: { include: ["a", "b"] } } };

// A row without a fifth text expects the fourth in both languages, even where that one is Chinese.
// An empty list of requests still counts as 0, while arguments cut off at "{" give a text without
// a count. The "$&" must come out unchanged, though it is a special pattern in a replacement
// string.
test.each<[string, object, object, string, string?]>([
  ["tool_get", { toolNames: [..."abcd"] }, done, "已获取工具契约 4 个工具"],
  ["tool_get", { toolNames: [] }, {}, "正在获取工具契约"],
  ["mcp_tool_search", { query: "$& mail" }, {}, "正在搜索 MCP 工具 $& mail"],
  ["amazonAdsSpCampaignnegativekeywordsList", keywordFilter, failed, "查询SP广告活动否定关键词 a、b失败"],
  ["amazonAdsSpCampaignnegativekeywordsList", {}, failed, "查询SP广告活动否定关键词失败"],
  ["amazonAdsSpTargetsList", { asinFilter: { include: "B01" } }, done, "已查询SP投放 B01"],
  ["dunmere_validate_request", { requests: [] }, {}, "Validating 0 data requests", "正在校验数据请求 0 个"],
  ["dunmere_validate_request", {}, { arguments: "{" }, "Validate data request", "正在校验数据请求"],
  ["tool_dunmere_list_tables", {}, cancelled, "Cancelled View data tables", "已取消查看数据表"],
  ["proposed_plan", {}, {}, "Generating plan…", "正在生成计划中…"],
  ["bm_custom_action", {}, {}, "Custom Action"],
  ["browser_clickElement", {}, cancelled, "Cancelled Click Element"],
  ["todo_write", {}, { ...cancelled, label: "正在整理" }, "已取消整理"],
])("%s %j %j reads %s", (name, args, fields, english, chinese = english) => {
  const textIn = (language: "en" | "zh-CN") =>
    describeProcessLine(makeLineCall(name, args, fields), emptyToolPresentation, bindTranslate("chat", language)).text;
  expect([textIn("en"), textIn("zh-CN")]).toEqual([english, chinese]);
});

const call = (name: string, id: string) => makeCall(`tool_${name}`, {}, { toolCallId: id });
const result = (toolCallId: string): UiMessagePart => ({ type: "tool-result", toolCallId });

// Each expected string is one timeline: stages are parted by commas, and the call ids of a stage
// follow its kind.
test.each<[string, UiMessagePart[], string[]]>([
  [
    "results and state patches don't end a timeline, text does",
    [
      call("search", "a"),
      result("a"),
      { type: "state-delta" },
      call("search", "b"),
      call("list", "c"),
      { type: "text", content: "" },
      call("search", "d"),
    ],
    ["search a b, list c", "search d"],
  ],
  ["a call is listed once", [call("get", "a"), call("get", "a"), makeCall("read")], ["get a"]],
  [
    "a call after another tool's result isn't lost",
    [call("search", "a"), result("other"), call("get", "b")],
    ["search a", "get b"],
  ],
])("%s", (_, parts, timelines) => {
  // Calls inside a run that began earlier give no entry here, so a run is collected once.
  const runs = parts.flatMap((_, index) =>
    isProcessToolRunStart(parts, index) ? [collectProcessToolRun(parts, index)] : [],
  );
  const stagesOf = (run: (typeof runs)[number]) =>
    groupProcessStages(run).map((stage) =>
      [stage.kind, ...("tools" in stage ? stage.tools : []).map(({ id }) => id)].join(" "),
    );
  expect(runs.map((run) => stagesOf(run).join(", "))).toEqual(timelines);
});
