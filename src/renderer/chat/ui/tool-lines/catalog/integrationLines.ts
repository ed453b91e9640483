/*
 * Describes the calls that reach other applications, MCP servers and remote tools, where one tool
 * name often covers several operations. The maps give the sentences by mode or action, and copyFor
 * looks them up with the call's own arguments. A value that no map knows yields undefined, and the
 * entry's general sentence holds. isAlreadyInstalled is also used when the item's status is worked
 * out, so that status and sentence rest on the same test.
 */
import { asList, asRecord } from "#shared/looseRecords.ts";
import { firstText, joinSummaries, LIST_SEPARATOR, type Summarizer } from "../arguments/summarizers.ts";
import { linesOfGroup, type ToolLineEntry, toolLine } from "./ToolLineEntry.ts";
import { actionCopy, type ToolCopy, toolCopy, withSubject } from "./toolCopy.ts";
import { toolPresentationIcons as icons } from "./toolPresentationIcons.ts";

const summarizeIntegrationAction = joinSummaries(
  firstText("integration", "integrationName", "appName", "toolkit"),
  firstText("action", "actionName", "operation", "operationName"),
);

/**
 * Entries that are not text become empty and are dropped, and names that differ only in case or
 * outer spaces count once: [" Mail", "mail", 7] gives "mail".
 */
const summarizeToolkits: Summarizer = ({ toolkits }) => {
  const names = asList(toolkits).map((name) => (typeof name === "string" ? name.trim().toLowerCase() : ""));
  return [...new Set(names.filter(Boolean))].join(LIST_SEPARATOR);
};

/**
 * Line breaks and tabs become single spaces to keep the chat line on one row, and each name is cut
 * to 160 characters, so the result has at most 323 with the " - " between.
 */
const summarizeMcpToolTarget: Summarizer = ({ serverName, toolName }) => {
  const names = [serverName, toolName].map((name) =>
    typeof name === "string"
      ? name
          .replace(/[\r\n\t]+/g, " ")
          .trim()
          .slice(0, 160)
      : "",
  );
  // Half a target is not shown. With either name missing the summary is empty, which makes the
  // entry's fallbackCopy apply.
  return names.every(Boolean) ? names.join(" - ") : "";
};

/**
 * The keys are unknown because the mode comes unchecked from the arguments. A sentence that
 * replaces "completed" must carry the placeholder itself, as the one for "execute" does, or the
 * subject would vanish in that status. "search" has no placeholder and therefore an empty summary.
 */
const INTEGRATION_MODES = new Map<unknown, { copy: ToolCopy; summary: Summarizer }>([
  ["list", { copy: actionCopy("查询应用可用账号", "集成名称"), summary: summarizeToolkits }],
  ["search", { copy: actionCopy("搜索第三方应用工具"), summary: () => "" }],
  [
    "execute",
    {
      copy: { ...actionCopy("执行第三方应用操作", "集成名称"), completed: "已完成第三方应用操作调用 {集成名称}" },
      summary: joinSummaries(firstText("toolkit"), firstText("toolSlug")),
    },
  ],
]);

/** 正在配置 MCP 服务, MCP 服务已配置. */
const serviceCopy = (verb: string): ToolCopy => ({ ...actionCopy(`${verb} MCP 服务`), completed: `MCP 服务已${verb}` });

/**
 * "set_enabled" is not listed, since its verb depends on a second argument; setupCopyFor handles
 * it.
 */
const SETUP_ACTIONS = new Map<unknown, ToolCopy>([
  ["create", { ...serviceCopy("创建"), running: "正在新建 MCP 服务" }],
  ["configure", serviceCopy("配置")],
  ["begin_oauth", { ...actionCopy("发起 MCP 服务授权"), completed: "已发起 MCP 服务授权，等待你在浏览器完成授权" }],
  [
    "complete_oauth",
    toolCopy("正在完成 MCP 服务授权", "MCP 服务授权已完成", "MCP 服务授权确认失败", "已取消 MCP 服务授权确认"),
  ],
  ["list", toolCopy("正在查询 MCP 服务", "已获取 MCP 服务列表", "获取 MCP 服务列表失败", "已取消查看 MCP 服务列表")],
  ["import", serviceCopy("导入")],
  [
    "status",
    toolCopy("正在查看 MCP 服务状态", "已获取 MCP 服务状态", "获取 MCP 服务状态失败", "已取消查看 MCP 服务状态"),
  ],
  ["update", serviceCopy("更新")],
  ["refresh", toolCopy("正在刷新 MCP 服务", "MCP 服务信息已刷新", "刷新 MCP 服务信息失败", "已取消刷新 MCP 服务信息")],
  ["delete", serviceCopy("删除")],
  ["preflight", toolCopy("正在预检 MCP 服务", "MCP 服务预检已完成", "MCP 服务预检失败", "已取消 MCP 服务预检")],
]);

const ALREADY_INSTALLED = "MCP 服务已存在，无需重复安装";

/**
 * The word may stand in the call's status or inside its result, so both are looked at.
 */
export function isAlreadyInstalled(statusWord: string | undefined, result: unknown): boolean {
  return statusWord === "already_installed" || asRecord(result).status === "already_installed";
}

/**
 * The installed check comes first, or a "create" that found the service in place would read as MCP
 * 服务已创建. All four statuses get the same sentence, so it holds whichever one is told.
 */
const setupCopyFor: ToolLineEntry["copyFor"] = ({ action, enabled }, statusWord, result) => {
  if (isAlreadyInstalled(statusWord, result)) {
    return toolCopy(ALREADY_INSTALLED, ALREADY_INSTALLED, ALREADY_INSTALLED, ALREADY_INSTALLED);
  }
  // Without a real boolean there is no telling which way the switch went, so the lookup below
  // finds nothing and the general sentence is used.
  if (action === "set_enabled" && typeof enabled === "boolean") return serviceCopy(enabled ? "启用" : "停用");
  return SETUP_ACTIONS.get(action);
};

const executeCopy = toolCopy("正在执行 MCP 工具", "已完成 MCP 工具执行", "MCP 工具执行失败", "已取消 MCP 工具执行");

const composioLine = linesOfGroup("composio");
/**
 * Sets joinsGroup for its lines; the search and describe entries turn it off again after the
 * spread, so that order matters.
 */
const mcpLine = linesOfGroup("mcp");

/** The tools that reach other applications, MCP servers and the data service. */
export const integrationLines = {
  composio: {
    ...composioLine(icons.PlugsConnectedIcon, actionCopy("处理第三方应用集成", "集成名称")),
    // Falls back by mode just as copyFor does, so that sentence and subject belong to the same
    // operation.
    summary: (args) => (INTEGRATION_MODES.get(args.mode)?.summary ?? summarizeIntegrationAction)(args),
    copyFor: ({ mode }) => INTEGRATION_MODES.get(mode)?.copy,
  },
  mcp_tool_search: {
    ...mcpLine(
      icons.MagnifyingGlassIcon,
      withSubject(
        toolCopy("正在搜索 MCP 工具", "已完成 MCP 工具搜索", "MCP 工具搜索失败", "已取消 MCP 工具搜索"),
        "搜索主题",
      ),
      firstText("query"),
    ),
    joinsGroup: false,
    displayName: "搜索 MCP 工具",
  },
  mcp_tool_describe: {
    ...mcpLine(
      icons.FileTextIcon,
      toolCopy("正在查看 MCP 工具定义", "已获取 MCP 工具定义", "MCP 工具定义读取失败", "已取消 MCP 工具定义读取"),
    ),
    joinsGroup: false,
    displayName: "查看 MCP 工具定义",
  },
  tool_action: {
    ...toolLine(
      icons.TerminalIcon,
      withSubject(toolCopy("正在执行工具", "工具执行已完成", "工具执行失败", "已取消工具执行"), "工具名称"),
      firstText("toolName"),
    ),
    displayName: "执行工具",
  },
  mcp_setup: {
    ...mcpLine(
      icons.SlidersHorizontalIcon,
      toolCopy("正在处理 MCP 服务", "已完成 MCP 服务操作", "MCP 服务操作失败", "已取消 MCP 服务操作"),
    ),
    displayName: "管理 MCP 服务",
    copyFor: setupCopyFor,
  },
  mcp_tool_execute: {
    ...mcpLine(icons.TerminalIcon, withSubject(executeCopy, "工具名称"), summarizeMcpToolTarget),
    displayName: "执行 MCP 工具",
    fallbackCopy: executeCopy,
  },
} satisfies Record<string, ToolLineEntry>;
