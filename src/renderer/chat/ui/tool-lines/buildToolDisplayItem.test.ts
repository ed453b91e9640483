import { checked, ToolPresentationSnapshot } from "@korvane/protocol";
import { describe, expect, test } from "vitest";
import type { UiToolCallPart } from "../../runtime/messages/UiMessage.ts";
import { emptyToolPresentation } from "../../runtime/ToolPresentationContext.ts";
import { buildToolDisplayItem } from "./buildToolDisplayItem.ts";
import { GenericToolIcon } from "./catalog/getToolIcon.ts";
import { TOOL_LINE_CATALOG } from "./catalog/toolLineCatalog.ts";
import { toolPresentationIcons as icons } from "./catalog/toolPresentationIcons.ts";
import { describeToolHeader } from "./describeToolHeader.ts";
import { cancelled, done, failed, makeCall } from "./toolCalls.fixture.ts";

const itemOf = (name: string, args: unknown, fields?: Partial<UiToolCallPart>, snapshot = emptyToolPresentation) =>
  buildToolDisplayItem(makeCall(name, args, fields), snapshot);
const clauses = [
  { expression: [{ type: "asinSameAs", value: "B01" }, { type: "x" }] },
  { expression: { type: "t", value: 2 } },
];
const biddings = [
  { placement: "PLACEMENT_TOP", percentage: 50 },
  { placement: "constructor", percentage: 5 },
  { placement: "PRODUCT_PAGE", percentage: "5" },
];

test.each([
  ["tool_read", { path: "C:\\data\\report.csv" }, {}, "正在读取文件 report.csv"],
  ["write", { path: "out/daily/" }, failed, "写入文件 daily失败"],
  ["edit", { path: 7 }, failed, "编辑文件失败"],
  ["read", JSON.stringify({ path: "twice.md" }), done, "已读取文件 twice.md"],
  ["web_search", { query: 5 }, done, "已完成网页搜索 5"],
  ["web_search", { query: "$& {price}" }, cancelled, "已取消网页搜索 $& {price}"],
  ["web_fetch", { url: "https://me:secret@example.com/a/b?token=1" }, failed, "获取网页内容失败 example.com/a/b"],
  ["bm_navigate", { title: " ", targetUrl: "https://example.com/" }, {}, "正在打开网页 example.com"],
  ["bm_navigate", { url: "no address" }, {}, "正在打开网页"],
  ["bm_click_by_coordinates", { x: 0, y: 20 }, done, "已点击页面位置 0, 20"],
  [
    "dunmere_sql_query",
    { sql: "select * FROM orders join `dw.items` join orders" },
    done,
    "SQL 查询完成 orders、dw.items",
  ],
  ["dunmere_read_data", { sql: "select  'it''s'\n, 1" }, {}, "正在查询数据 select '…' , 1"],
  [
    "dunmere_get_asins_info",
    { marketplace: "US", asin: "A1", asins: ["A2", " ", 3] },
    done,
    "已查询商品信息 US 站点的 ASIN A1、A2、3",
  ],
  ["dunmere_best_seller_rank", { marketplace: "US", asin: "A1", top: 5 }, done, "已查询畅销榜 US A1 的 Top 5"],
  ["dunmere_metric_query", { metric: { metrics: ["sales", "acos"] } }, done, "指标数据查询完成 sales、acos"],
  ["cron", { task: { name: "Morning" }, name: "other" }, done, "定时任务操作已完成 Morning"],
  ["composio", { mode: "list", toolkits: [" Gmail", "gmail", 1, "Slack"] }, {}, "正在查询应用可用账号 gmail、slack"],
  ["composio", { mode: "execute", toolkit: "gmail", toolSlug: "SEND" }, done, "已完成第三方应用操作调用 gmail · SEND"],
  ["composio", { appName: "Slack", action: "post" }, failed, "处理第三方应用集成 Slack · post失败"],
  ["mcp_setup", { action: "set_enabled" }, {}, "正在处理 MCP 服务"],
  ["mcp_setup", { action: "set_enabled", enabled: false }, done, "MCP 服务已停用"],
  ["mcp_setup", { action: "create" }, failed, "创建 MCP 服务失败"],
  ["mcp_tool_execute", { toolName: "run" }, {}, "正在执行 MCP 工具"],
  ["mcp_tool_execute", { serverName: "my\r\nserver", toolName: "run" }, {}, "正在执行 MCP 工具 my server - run"],
  ["tool_action", { toolName: "keepa#get_products" }, {}, "正在执行工具 查询 Amazon 商品"],
  ["tool_action", { toolName: "dunmere:amazon-ads#amazonAdsSpTargetsList" }, done, "工具执行已完成 查询 SP 商品投放"],
  ["tool_action", { toolName: "mcp:keepa#get_products" }, failed, "工具执行失败 mcp:keepa#get_products"],
  [
    "amazonAdsSpKeywordsCreate",
    { body: { keywords: [..."a bcd"].map((keywordText) => ({ keywordText })) } },
    done,
    "已创建SP关键词 a、b、c",
  ],
  ["amazonAdsSpTargetsCreate", { targetingClauses: clauses }, done, '已创建SP投放 asinSameAs = "B01"、t = "2"'],
  [
    "amazonAdsSpCampaignPlacementbiddingUpdate",
    { campaignPlacementBiddings: [{ placementBiddings: biddings }] },
    {},
    "正在更新SP广告活动位置出价 搜索顶部 +50%",
  ],
  ["foo_bar", {}, {}, "正在执行 foo_bar"],
  ["constructor", {}, failed, "constructor 执行失败"],
])("%s %j %j reads %s", (name, args, fields, label) => {
  expect(itemOf(name, args, fields).label).toBe(label);
});

test("no tool shows a placeholder or fails on arguments that are unfinished or of the wrong kind", () => {
  const odd = { path: [], url: {}, sql: null, body: 1, metric: [1], toolkits: "x", cards: [null, { title: {} }] };
  for (const name of TOOL_LINE_CATALOG.keys()) {
    for (const text of ['{"path":"a', "[1]", "null", JSON.stringify(odd)]) {
      for (const status of [{}, done, failed, cancelled]) {
        expect(itemOf(name, {}, { ...status, arguments: text }).label).toMatch(/^[^{}]*[^{}\s]$/);
      }
    }
  }
});

test("a label is split around its subject, and other summaries follow it", () => {
  expect(itemOf("read", { path: "C:\\data\\report.csv" }, failed)).toMatchObject({
    labelPrefix: "读取文件 ",
    labelParameter: "report.csv",
    labelParameterHasLeadingSpace: true,
    labelSuffix: "失败",
    summary: "",
  });
  expect(itemOf("read", {})).toMatchObject({ labelPrefix: "正在读取文件", labelParameterHasLeadingSpace: false });
  expect(itemOf("bm_switch_tab", { index: 2, tabId: "t" })).toMatchObject({ summary: "2" });
  expect(itemOf("foo_bar", { name: "x" })).toMatchObject({ icon: GenericToolIcon, summary: "" });
});

test.each([
  [
    { campaignName: "Spring", asin: ["B01", "B02", "B03", "B04"], keyword: "shoe" },
    "广告活动：Spring · ASIN：B01、B02、B03 等 4 项",
  ],
  [{ brand: "Old", body: { brand: [{ id: 7 }, " ", true] } }, "品牌：7、是 等 3 项"],
  [["asin"], ""],
])("the arguments %j of a remote tool read %s", (args, summary) => {
  expect(itemOf("tool_action", { toolName: "x", arguments: args }).summary).toBe(summary);
});

test("an MCP server that is already there counts as done", () => {
  const expected = { status: "completed", label: "MCP 服务已存在，无需重复安装" };
  expect(
    itemOf("mcp_setup", { action: "create" }, { ...failed, result: { status: "already_installed" } }),
  ).toMatchObject(expected);
  expect(itemOf("mcp_setup", {}, { status: "already_installed" })).toMatchObject(expected);
});

describe("questions to the user", () => {
  const options = [
    { id: "us", label: "United States", isRecommended: true },
    { id: "de", value: "DE" },
  ];
  const cards = [
    { id: "a", title: "Where?", options },
    { id: "b", prompt: "When?" },
    { id: "c", description: "Why?" },
    { id: "d" },
    "How?",
    7,
  ];
  const answers = [
    { cardId: "a", selectedOptionIds: ["us", "de", "fr"], freeText: " Japan " },
    { cardId: "b", freeText: " " },
    { cardId: "c", omitted: true },
  ];
  const ask = (result: unknown, fields = {}) =>
    itemOf("request_user_waiting", { input: { cards } }, { result, ...fields });

  test("are paired with their answers", () => {
    expect(ask({ data: { resolution: "answered", answers } })).toMatchObject({
      label: "已收到用户确认",
      summary: "Where?：United States、DE、fr、Japan",
      waitingQuestions: [
        { question: "Where?", answer: "United States、DE、fr、Japan", isRecommended: true },
        { question: "When?", answer: "", skipped: true },
        { question: "Why?", answer: "", unanswered: true },
        { question: "How?", answer: "", isRecommended: false },
      ],
    });
  });

  test("take their status from the resolution, and stay open while their status says so", () => {
    expect(ask({ resolution: "skipped" }, done)).toMatchObject({ status: "cancelled", label: "用户已跳过回答" });
    expect(ask(undefined, { status: "running", state: "output-available" }).label).toBe("正在询问用户");
  });
});

describe("the agent's own presentation", () => {
  const surface = "tool-card";
  const rule = (equals: string, copy: object) => ({ when: { path: ["mode"], equals }, copy });
  const snapshot = checked(ToolPresentationSnapshot, {
    schemaVersion: 2,
    entries: [
      { targetKey: "builtin:read", surface, iconKey: "StackIcon" },
      { targetKey: "builtin:write", surface: "process-line", copy: { running: "Never on a chip" } },
      {
        targetKey: "builtin:exec",
        surface,
        copy: { running: "{ file } at {site} for {tags}: {flag}{none}" },
        bindings: {
          file: { path: ["files", 1], formatter: "basename" },
          site: { path: ["url"], formatter: "urlHostPath" },
          tags: { path: ["tags"], formatter: "join" },
          flag: { path: ["flag"] },
          none: { path: ["tags", "length"] },
        },
        rules: [rule("5", { running: "Five" }), rule("quiet", { completed: "Quietly done" })],
      },
      { targetKey: "mcp:srv#createIssue", surface, iconKey: "XIcon", copy: { running: "Running {工具名称}" } },
      {
        targetKey: "dunmere:keepa#get_products",
        surface,
        iconKey: "TabsIcon",
        rules: [rule("5", { running: "{工具名称}!" })],
      },
    ],
  });
  const args = { files: ["a", "C:\\data\\b.csv\\"], url: "https://example.com/a", tags: ["x", " ", 2, {}], flag: true };
  const filled = "b.csv at example.com/a for x、2: 是";

  test.each([
    [{ ...args, mode: "5" }, {}, "Five"],
    [{ ...args, mode: 5 }, {}, filled],
    [{ ...args, mode: "quiet" }, {}, filled],
    [{ mode: "quiet" }, done, "Quietly done"],
    [{ ...args, mode: "5" }, { conditionArguments: null }, filled],
    [{ ...args, mode: "5" }, { conditionArguments: "{}" }, filled],
    [args, { conditionArguments: '{"mode":"5"}' }, "Five"],
    [{ command: "ls" }, failed, "命令执行失败 ls"],
  ])("exec %j %j reads %s", (args, fields, label) => {
    expect(itemOf("tool_exec", args, fields, snapshot).label).toBe(label);
  });

  test("overrides only what it gives, on its own surface", () => {
    expect(itemOf("read", { path: "a" }, {}, snapshot)).toMatchObject({ icon: icons.StackIcon, labelParameter: "a" });
    expect(itemOf("write", {}, {}, snapshot).label).toBe("正在写入文件");
    expect(itemOf("exec", args, {}, snapshot).labelPrefix).toBeUndefined();
  });

  test("takes a remote call's words from its condition, and its icon from the call itself", () => {
    const remote = { toolName: "mcp:srv#createIssue" };
    const conditionArguments = JSON.stringify({ toolName: "dunmere:keepa#get_products", arguments: { mode: "5" } });
    expect(itemOf("tool_action", remote, {}, snapshot).label).toBe("Running create Issue");
    expect(itemOf("tool_action", remote, { conditionArguments }, snapshot)).toMatchObject({
      label: "查询 Amazon 商品!",
      icon: icons.XIcon,
    });
  });

  test("names a remote tool in the replay's header", () => {
    const header = (toolName: string) => describeToolHeader("tool_action", JSON.stringify({ toolName }), snapshot);
    expect(header("dunmere:keepa#get_products")).toMatchObject({
      displayName: "查询 Amazon 商品",
      icon: icons.TabsIcon,
    });
    expect(header("keepa#get_products")).toMatchObject({ displayName: "执行工具", parameter: "keepa#get_products" });
    expect(describeToolHeader("tool_x", "{}", snapshot)).toEqual({
      name: "x",
      parameter: "",
      hasConfiguredSummary: false,
    });
  });
});
