/*
 * Gathers the lines of all chip tools into one map, from which getToolLineEntry reads. The tools
 * are sorted into records by group, and the makers below stamp the group on each line. toolLine
 * notes whether the running sentence has a placeholder, which decides if the subject stands in the
 * sentence or behind it. The records are merged in order, so a key that occurs twice keeps the
 * entry of the later record, with integrationLines and adsLines coming last.
 */
import { normalizeToolName, WAITING_TOOL } from "../../../runtime/tools/toolNames.ts";
import {
  firstSummary,
  firstText,
  pathBasename,
  summarizeAsinScope,
  summarizeCoordinates,
  summarizeCronTask,
  summarizeMetric,
  summarizeRankScope,
  summarizeSql,
  summarizeUrl,
} from "../arguments/summarizers.ts";
import { adsLines } from "./adsLines.ts";
import { integrationLines } from "./integrationLines.ts";
import { linesOfGroup, type ToolLineEntry, toolLine } from "./ToolLineEntry.ts";
import { actionCopy, subjectLastCopy, toolCopy, withSubject } from "./toolCopy.ts";
import { toolPresentationIcons as icons } from "./toolPresentationIcons.ts";

/**
 * These makers set groupId and joinsGroup, so a tool changes group by changing its maker, not its
 * record.
 */
const fileLine = linesOfGroup("file");
const webLine = linesOfGroup("web");
const browserLine = linesOfGroup("browser");
const dataLine = linesOfGroup("data");
const boardLine = linesOfGroup("board");

/**
 * A page is named by its title when the call has one, and by its address otherwise.
 */
const page = firstSummary(firstText("title"), summarizeUrl);
/**
 * The order is from the most readable to the least: a title, then the position, then the bare id.
 */
const tab = firstText("title", "tabTitle", "index", "tabId");

/**
 * File names are short enough to stand inside the failed sentence, so these use actionCopy rather
 * than subjectLastCopy.
 */
const fileLines = {
  read: fileLine(icons.FileTextIcon, actionCopy("读取文件", "文件名"), pathBasename),
  write: fileLine(icons.FilePlusIcon, actionCopy("写入文件", "文件名"), pathBasename),
  edit: fileLine(icons.PencilSimpleIcon, actionCopy("编辑文件", "文件名"), pathBasename),
};

const webLines = {
  web_search: webLine(
    icons.MagnifyingGlassIcon,
    withSubject(toolCopy("正在搜索网页", "已完成网页搜索", "网页搜索失败", "已取消网页搜索"), "query"),
    firstText("query"),
  ),
  web_fetch: webLine(icons.GlobeIcon, subjectLastCopy("获取网页内容", "页面目标"), summarizeUrl),
};

/**
 * The lines for switching and closing a tab have a summarizer but no placeholder. Their
 * inlineSummary is therefore false, and the tab goes into the item's summary, after the label.
 * Clicks, scrolls and scripts have no summarizer, so nothing of their arguments is shown.
 */
const browserLines = {
  bm_navigate: browserLine(icons.CompassIcon, subjectLastCopy("打开网页", "页面目标"), page),
  bm_new_tab: browserLine(icons.ArrowSquareOutIcon, subjectLastCopy("新建浏览器标签页", "页面目标"), page),
  bm_click: browserLine(icons.CursorClickIcon, actionCopy("点击页面元素")),
  bm_click_by_coordinates: browserLine(
    icons.CrosshairIcon,
    subjectLastCopy("点击页面位置", "x,y"),
    summarizeCoordinates,
  ),
  bm_type: browserLine(icons.TextTIcon, subjectLastCopy("填写页面内容", "text"), firstText("text")),
  bm_scroll: browserLine(
    icons.ArrowsDownUpIcon,
    toolCopy("正在浏览页面内容", "已浏览页面内容", "浏览页面失败", "已取消浏览页面"),
  ),
  bm_get_text: browserLine(icons.TextAlignLeftIcon, actionCopy("读取页面文本")),
  bm_screenshot: browserLine(icons.CameraIcon, { ...actionCopy("截取页面"), completed: "页面截图已生成" }),
  bm_evaluate: browserLine(
    icons.CodeIcon,
    toolCopy("正在执行页面脚本", "页面脚本执行已完成", "页面脚本执行失败", "已取消页面脚本执行"),
  ),
  bm_tabs: browserLine(icons.TabsIcon, actionCopy("读取浏览器标签页")),
  bm_switch_tab: browserLine(icons.TabsIcon, actionCopy("切换浏览器标签页"), tab),
  bm_close_tab: browserLine(icons.XIcon, actionCopy("关闭浏览器标签页"), tab),
  bm_get_downloads: browserLine(icons.DownloadSimpleIcon, actionCopy("读取下载记录")),
  bm_snapshot: browserLine(
    icons.SquaresFourIcon,
    subjectLastCopy("获取页面快照", "页面目标"),
    firstSummary(firstText("title", "pageTitle"), summarizeUrl),
  ),
};

/**
 * Where a completed sentence is replaced, this happens inside withSubject, so the new one gets the
 * placeholder too: "指标数据查询完成 {metric}". Replacing it afterwards would leave that sentence without
 * a place for the subject, which would then drop out on completion.
 */
const dataLines = {
  dunmere_read_table: dataLine(
    icons.TableIcon,
    subjectLastCopy("读取数据表结构", "数据对象"),
    firstText("tables", "table", "table_id", "name", "domain"),
  ),
  dunmere_read_data: dataLine(
    icons.DatabaseIcon,
    withSubject(toolCopy("正在查询数据", "数据查询完成", "数据查询失败", "已取消数据查询"), "数据对象"),
    summarizeSql,
  ),
  dunmere_best_seller_rank: dataLine(
    icons.ChartLineUpIcon,
    subjectLastCopy("查询畅销榜", "查询范围"),
    summarizeRankScope,
  ),
  dunmere_get_asins_info: dataLine(icons.PackageIcon, subjectLastCopy("查询商品信息", "查询范围"), summarizeAsinScope),
  dunmere_get_keywords_by_asin: dataLine(
    icons.MagnifyingGlassIcon,
    subjectLastCopy("查询商品关键词", "查询范围"),
    summarizeAsinScope,
  ),
  dunmere_metric_query: dataLine(
    icons.ChartBarIcon,
    withSubject({ ...actionCopy("查询指标数据"), completed: "指标数据查询完成" }, "metric"),
    summarizeMetric,
  ),
  dunmere_list_metrics: dataLine(
    icons.MagnifyingGlassIcon,
    withSubject({ ...actionCopy("查找指标"), completed: "已找到指标" }, "数据域"),
    firstText("domain", "domain_id", "domainId", "domain_name"),
  ),
  dunmere_sql_query: dataLine(
    icons.DatabaseIcon,
    withSubject(toolCopy("正在执行 SQL 查询", "SQL 查询完成", "SQL 查询失败", "已取消 SQL 查询"), "sql"),
    summarizeSql,
  ),
};

/**
 * "board_read" has no placeholder, so the board's name follows the sentence as the summary; the
 * other two carry it within.
 */
const boardLines = {
  board_list: boardLine(
    icons.PresentationChartIcon,
    subjectLastCopy("读取看板列表", "看板名称"),
    firstText("name", "fuzzyQuery"),
  ),
  board_read: boardLine(icons.FileTextIcon, actionCopy("读取看板内容"), firstText("name")),
  board_publish: boardLine(
    icons.UploadSimpleIcon,
    withSubject({ ...actionCopy("发布看板"), completed: "看板已发布" }, "看板名称"),
    firstText("name"),
  ),
};

/**
 * Made with toolLine directly, so these belong to no group. The waiting tool has no summarizer
 * because its subject comes from the answers, which subjectOf reads from the result. Its last two
 * sentences differ on purpose of status: failed reads 已取消用户确认, cancelled reads 用户已跳过回答.
 */
const singleLines = {
  exec: toolLine(
    icons.TerminalIcon,
    withSubject(toolCopy("正在执行命令", "命令执行完成", "命令执行失败", "已取消执行命令"), "command"),
    firstText("command"),
  ),
  cron: toolLine(
    icons.ClockClockwiseIcon,
    withSubject(
      toolCopy("正在处理定时任务", "定时任务操作已完成", "定时任务操作失败", "已取消定时任务操作"),
      "任务名称",
    ),
    summarizeCronTask,
  ),
  plan: toolLine(icons.ListChecksIcon, toolCopy("Plan 生成中", "计划已更新", "制定计划失败", "已取消制定计划")),
  skill: toolLine(
    icons.PuzzlePieceIcon,
    withSubject(toolCopy("正在处理 Skill", "Skill 操作已完成", "Skill 操作失败", "已取消 Skill 操作"), "Skill名称"),
    firstText("skillName", "name", "skill"),
  ),
  [WAITING_TOOL]: toolLine(
    icons.ChatCircleDotsIcon,
    toolCopy("正在询问用户", "已收到用户确认", "已取消用户确认", "用户已跳过回答"),
  ),
};

/** By normalized tool name. */
export const TOOL_LINE_CATALOG: ReadonlyMap<string, ToolLineEntry> = new Map(
  [fileLines, webLines, browserLines, dataLines, boardLines, singleLines, integrationLines, adsLines].flatMap((lines) =>
    Object.entries<ToolLineEntry>(lines),
  ),
);

/**
 * Gives undefined for an unknown tool and leaves the substitute to the caller, as
 * buildToolDisplayItem does with fallbackEntry.
 */
export function getToolLineEntry(name: string): ToolLineEntry | undefined {
  // Callers may pass a raw or a normalized name, which needs normalizing to leave a normalized
  // name unchanged. A key spelled in any other way than normalizeToolName returns it would never
  // be found.
  return TOOL_LINE_CATALOG.get(normalizeToolName(name));
}
