import type { PresentationBinding, PresentationCopy } from "@korvane/protocol";

/** What a line can name of a call, from its arguments. */
const SUBJECTS: Record<string, PresentationBinding> = {
  file: { path: ["path"], formatter: "basename" },
  page: { path: ["url"], formatter: "urlHostPath" },
  command: { path: ["command"] },
  query: { path: ["query"] },
  name: { path: ["name"] },
  plugin: { path: ["plugin"] },
  text: { path: ["text"] },
  task: { path: ["description"] },
};

/** While a call runs, once it has, and as what may not have come about. A tool with several actions claims none. */
const LINES: Record<string, [running: string, completed: string, bare: string]> = {
  read: ["Reading {file}", "Read {file}", "read {file}"],
  write: ["Writing {file}", "Wrote {file}", "write {file}"],
  edit: ["Editing {file}", "Edited {file}", "edit {file}"],
  exec: ["Running {command}", "Ran {command}", "run {command}"],
  web_search: ["Searching the web for {query}", "Searched the web for {query}", "search the web for {query}"],
  web_fetch: ["Reading {page}", "Read {page}", "read {page}"],
  todo_write: ["Updating the to-do list", "Updated the to-do list", "update the to-do list"],
  spawn_agent: ["Working on {task}", "Finished {task}", "finish {task}"],
  report_anomaly: ["Sending an alert", "Sent an alert", "send an alert"],
  memory_save: ["Updating its memory", "Updated its memory", "update its memory"],
  cron: ["Working on scheduled tasks", "Worked on scheduled tasks", "work on scheduled tasks"],
  skill: ["Working with the skill {name}", "Worked with the skill {name}", "work with the skill {name}"],
  plugin_setup: ["Working on the plugin {plugin}", "Worked on the plugin {plugin}", "work on the plugin {plugin}"],
  board_list: ["Listing the boards", "Listed the boards", "list the boards"],
  board_read: ["Reading the board {name}", "Read the board {name}", "read the board {name}"],
  board_publish: ["Publishing the board {name}", "Published the board {name}", "publish the board {name}"],
  board_validate_sql: ["Checking a query", "Checked a query", "check a query"],
  mcp_setup: ["Working on MCP servers", "Worked on MCP servers", "work on MCP servers"],
  tool_search: ["Looking for tools: {query}", "Looked for tools: {query}", "look for tools: {query}"],
  tool_get: ["Reading how tools work", "Read how tools work", "read how tools work"],
  bm_navigate: ["Opening {page}", "Opened {page}", "open {page}"],
  bm_new_tab: ["Opening a new tab {page}", "Opened a new tab {page}", "open a new tab {page}"],
  bm_snapshot: ["Looking at the page", "Looked at the page", "look at the page"],
  bm_get_text: ["Reading the page's text", "Read the page's text", "read the page's text"],
  bm_screenshot: ["Taking a picture of the page", "Took a picture of the page", "take a picture of the page"],
  bm_click: ["Clicking on the page", "Clicked on the page", "click on the page"],
  bm_click_by_coordinates: ["Clicking on the page", "Clicked on the page", "click on the page"],
  bm_type: ["Typing {text}", "Typed {text}", "type {text}"],
  bm_scroll: ["Scrolling the page", "Scrolled the page", "scroll the page"],
  bm_wait: ["Waiting for the page", "Waited for the page", "wait for the page"],
  bm_evaluate: ["Running a script in the page", "Ran a script in the page", "run a script in the page"],
  bm_tabs: ["Listing the tabs", "Listed the tabs", "list the tabs"],
  bm_switch_tab: ["Switching tabs", "Switched tabs", "switch tabs"],
  bm_close_tab: ["Closing a tab", "Closed a tab", "close a tab"],
  bm_get_downloads: ["Looking for downloads", "Looked for downloads", "look for downloads"],
};

const ASKING: PresentationCopy = {
  running: "Asking you",
  completed: "You answered",
  failed: "Stopped asking",
  cancelled: "You skipped the questions",
};

interface ToolLines {
  copy: PresentationCopy;
  bindings?: Record<string, PresentationBinding>;
}

const inChinese = (action: string): ToolLines => ({
  copy: { running: `正在${action}`, completed: `已${action}`, failed: `${action}失败`, cancelled: `已取消${action}` },
});

/** For the tools that the pages' catalog doesn't have. */
export const CHINESE_LINES: Partial<Record<string, ToolLines>> = {
  report_anomaly: inChinese("发出告警"),
  memory_save: inChinese("更新记忆"),
  plugin_setup: inChinese("设置插件"),
  board_validate_sql: inChinese("检查查询语句"),
};

/** How the calls of one of our tools read in English. */
export function englishLinesOf(toolName: string): ToolLines {
  if (toolName === "request_user_waiting") return { copy: ASKING };
  const spoken = toolName.replace(/^(dunmere|tool)_/, "").replaceAll("_", " ");
  const line = LINES[toolName] ?? [`Running ${spoken}`, `Ran ${spoken}`, `run ${spoken}`];
  const [running, completed, bare] = line;
  const named = Object.entries(SUBJECTS).filter(([name]) => running.includes(`{${name}}`));
  return {
    copy: { running, completed, failed: `Failed to ${bare}`, cancelled: `Didn't ${bare}` },
    ...(named.length > 0 && { bindings: Object.fromEntries(named) }),
  };
}
