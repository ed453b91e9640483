/*
 * Picks an icon from a tool's name alone, by an ordered list of patterns, with a wrench when none
 * fits. Exact names must stay above the prefix that covers them: "sessions_list" would otherwise
 * take the icon of "sessions_", and "dunmere_sql_table" the database icon.
 */
import type { Icon } from "@phosphor-icons/react";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import { toolPresentationIcons as icons } from "./toolPresentationIcons.ts";

export const GenericToolIcon: Icon = WrenchIcon;

/** The first that matches counts. */
const ICON_RULES: [name: RegExp, icon: Icon][] = [
  [/^(read|write|edit|mcp_tool_describe|tool_get)$/, icons.FileTextIcon],
  [/^(exec|tool_action)$/, icons.TerminalIcon],
  [/^(mcp_tool_search|tool_search|web_search)$/, icons.MagnifyingGlassIcon],
  [/^tool_list$/, icons.ListBulletsIcon],
  [/^web_fetch$/, icons.GlobeIcon],
  [/^(agents_list|spawn_agent)$/, icons.UsersThreeIcon],
  [/^sessions_list$/, icons.ChatsCircleIcon],
  [/^sessions_/, icons.ChatTextIcon],
  [/^bm_/, icons.CursorClickIcon],
  [/^browser_/, BrowsersIcon],
  [/^cron$/, icons.ClockClockwiseIcon],
  [/^task_/, icons.ListChecksIcon],
  [/^dunmere_context_options$/, icons.SlidersHorizontalIcon],
  [/^dunmere_list_dimensions$/, icons.CompassIcon],
  [/^dunmere_sql_table$/, icons.TableIcon],
  [/^dunmere_validate_request$/, icons.CheckCircleIcon],
  [/^dunmere_/, icons.DatabaseIcon],
];

/** For a tool to which no catalog gives an icon. */
export function getToolIcon(name: string): Icon {
  // The patterns are written in lower case, so "Web_Fetch" finds its globe only after this step.
  const lowerCased = name.toLowerCase();
  return ICON_RULES.find(([rule]) => rule.test(lowerCased))?.[1] ?? GenericToolIcon;
}
