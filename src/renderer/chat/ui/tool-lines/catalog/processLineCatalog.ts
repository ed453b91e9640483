/*
 * Holds the quiet lines for the agent's own bookkeeping and for calls that only look something up.
 * A line is either one translated label for every status or a set of sentences with an optional
 * summarizer, and the "never" fields keep an entry from having both. silentTools.ts builds its set
 * from the keys of SILENT_TOOL_LINES, so adding a tool there also takes away its chip.
 * getProcessLineEntry is the way to look a line up by tool name.
 */
import type { Icon } from "@phosphor-icons/react";
import type { NamespaceKey } from "#shared/i18n/translationResources.ts";
import { asList } from "#shared/looseRecords.ts";
import { withoutToolPrefix } from "../../../runtime/tools/toolNames.ts";
import { filterIncludes } from "../arguments/adsSummarizers.ts";
import { firstText, nestedFirstText, type Summarizer } from "../arguments/summarizers.ts";
import { integrationLines } from "./integrationLines.ts";
import { toolLine } from "./ToolLineEntry.ts";
import { actionCopy, subjectLastCopy, type ToolCopy, toolCopy, withSubject } from "./toolCopy.ts";
import { toolPresentationIcons as icons } from "./toolPresentationIcons.ts";

/** A line has either one translated label for every status, or a sentence for each. */
export type ProcessLineEntry = { icon: Icon } & (
  | { labelKey: NamespaceKey<"chat">; copy?: never }
  | { labelKey?: never; copy: ToolCopy; summary?: Summarizer }
);

/**
 * Carries no copy and no summarizer, so the line reads the same while the call runs and after it
 * fails.
 */
const labelled = (icon: Icon, labelKey: NamespaceKey<"chat">): ProcessLineEntry => ({ icon, labelKey });
/**
 * The listing is described by its filter: for "SP广告组" the text taken from "nameFilter" fills
 * "正在查询SP广告组 {广告组}". Only the filter key differs between the lists, for example "asinFilter" where
 * products are filtered.
 */
const adsList = (what: string, subject: string, filterKey: string): ProcessLineEntry =>
  toolLine(icons.TableIcon, actionCopy(`查询${what}`, subject), filterIncludes(filterKey));

/**
 * Gives the number of requested tools instead of their names: three names read as "3 个工具". An
 * empty list gives an empty summary rather than a zero.
 */
const summarizeToolContracts: Summarizer = ({ toolNames }) => {
  const { length } = asList(toolNames);
  return length > 0 ? `${length} 个工具` : "";
};

/** The agent's bookkeeping, by tool name: a quiet line for each, and never a chip. */
export const SILENT_TOOL_LINES: Readonly<Record<string, ProcessLineEntry>> = {
  context_compaction: labelled(icons.StackIcon, "tool.process.contextCompaction"),
  bm_wait: labelled(icons.HourglassIcon, "tool.process.waitForPage"),
  dunmere_sql_catalog: labelled(icons.DatabaseIcon, "tool.process.viewSqlCatalog"),
  dunmere_sql_validate: labelled(icons.CheckCircleIcon, "tool.process.validateSqlQuery"),
  dunmere_list_domains: labelled(icons.SquaresFourIcon, "tool.process.viewDataDomains"),
  dunmere_context_options: labelled(icons.SlidersHorizontalIcon, "tool.process.readQueryContextOptions"),
  dunmere_list_dimensions: labelled(icons.CompassIcon, "tool.process.readDataDimensions"),
  dunmere_list_tables: labelled(icons.DatabaseIcon, "tool.process.viewDataTables"),
  dunmere_sql_table: labelled(icons.TableIcon, "tool.process.readSqlDataTable"),
  dunmere_validate_request: labelled(icons.CheckCircleIcon, "tool.process.validateDataRequest"),
  todo_write: labelled(icons.ListChecksIcon, "tool.process.updateTaskList"),
  agents_list: labelled(icons.UsersThreeIcon, "tool.process.viewAgentList"),
  sessions_list: labelled(icons.ChatsCircleIcon, "tool.process.viewSessionList"),
  sessions_history: labelled(icons.ChatTextIcon, "tool.process.viewSessionHistory"),
  spawn_agent: labelled(icons.UsersThreeIcon, "tool.process.startSubAgent"),
  get_user_stores: labelled(icons.StorefrontIcon, "tool.process.getAvailableStores"),
  mcp_tool_search: integrationLines.mcp_tool_search,
  mcp_tool_describe: integrationLines.mcp_tool_describe,
  tool_search: toolLine(
    icons.MagnifyingGlassIcon,
    withSubject(toolCopy("正在搜索工具", "已完成工具搜索", "工具搜索失败", "已取消工具搜索"), "搜索主题"),
    firstText("query"),
  ),
  tool_list: toolLine(icons.ListBulletsIcon, actionCopy("获取可用工具列表")),
  tool_get: toolLine(icons.FileTextIcon, subjectLastCopy("获取工具契约", "工具数量"), summarizeToolContracts),
  amazonAdsSpCampaignnegativekeywordsList: adsList(
    "SP广告活动否定关键词",
    "否定关键词",
    "campaignNegativeKeywordTextFilter",
  ),
  amazonAdsSpNegativetargetsBrandsSearch: toolLine(
    icons.MagnifyingGlassIcon,
    actionCopy("搜索SP否定投放品牌", "搜索主题"),
    nestedFirstText("body", "keyword"),
  ),
  amazonAdsSpTargetsCategoriesGet: toolLine(icons.SquaresFourIcon, actionCopy("查询SP投放类目")),
  amazonAdsSpTargetsCategoryRefinementsGet: toolLine(icons.SquaresFourIcon, actionCopy("查询SP投放类目细化")),
  amazonAdsSpCampaignsList: adsList("SP广告活动", "广告活动", "nameFilter"),
  amazonAdsSpAdgroupsList: adsList("SP广告组", "广告组", "nameFilter"),
  amazonAdsSpKeywordsList: adsList("SP关键词", "关键词", "keywordTextFilter"),
  amazonAdsSpNegativekeywordsList: adsList("SP否定关键词", "否定关键词", "negativeKeywordTextFilter"),
  amazonAdsSpNegativetargetsList: adsList("SP否定投放", "ASIN", "asinFilter"),
  amazonAdsSpCampaignnegativetargetsList: adsList("SP广告活动否定投放", "ASIN", "asinFilter"),
  amazonAdsSpTargetsList: adsList("SP投放", "ASIN", "asinFilter"),
};

/**
 * "proposed_plan" is added here and not to SILENT_TOOL_LINES, so it has a process line without
 * being counted as a silent tool. When a key occurs twice, the later entry wins in a Map, so a
 * silent line of the same name would replace it.
 */
export const PROCESS_LINE_CATALOG: ReadonlyMap<string, ProcessLineEntry> = new Map([
  ["proposed_plan", labelled(icons.ListChecksIcon, "tool.process.generatePlan")],
  ...Object.entries(SILENT_TOOL_LINES),
]);

/**
 * Letter case counts here, unlike in isSilentTool, which lower-cases the name first.
 */
export function getProcessLineEntry(name: string): ProcessLineEntry | undefined {
  return PROCESS_LINE_CATALOG.get(name) ?? PROCESS_LINE_CATALOG.get(withoutToolPrefix(name));
}
