/*
 * Holds the icon and wording for a folded run of calls that belong to one group. `toGroup` looks a
 * group up by its id, picks one of the two wordings and adds the number of calls.
 */
import type { Icon } from "@phosphor-icons/react";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { FilesIcon } from "@phosphor-icons/react/Files";
import { MegaphoneIcon } from "@phosphor-icons/react/Megaphone";
import { toolPresentationIcons as icons } from "./toolPresentationIcons.ts";

export type ToolGroupId = "file" | "web" | "browser" | "data" | "board" | "composio" | "mcp" | "amazonAds";

/**
 * `toGroup` indexes this with the strings "running" and "completed", so those two field names must
 * stay as they are.
 */
export interface ToolLineGroup {
  icon: Icon;
  running: string;
  completed: string;
}

/**
 * "操作文件" gives "正在操作文件" and "已操作文件", so a verb has to read well after both prefixes.
 */
const group = (icon: Icon, verb: string): ToolLineGroup => ({ icon, running: `正在${verb}`, completed: `已${verb}` });

export const TOOL_LINE_GROUPS: Readonly<Record<ToolGroupId, ToolLineGroup>> = {
  file: group(FilesIcon, "操作文件"),
  web: group(icons.GlobeIcon, "检索网页"),
  browser: group(BrowsersIcon, "处理浏览器操作"),
  data: group(icons.DatabaseIcon, "查询数据"),
  board: group(icons.PresentationChartIcon, "处理看板"),
  composio: group(icons.PlugsConnectedIcon, "处理第三方应用集成"),
  mcp: group(icons.PlugsConnectedIcon, "处理 MCP 服务"),
  amazonAds: group(MegaphoneIcon, "调用亚马逊广告能力"),
};
