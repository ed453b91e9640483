/** The tool by which the agent asks the user. */
export const WAITING_TOOL = "request_user_waiting";

const NAMES_WITH_OWN_PREFIX = ["tool_search", "tool_list", "tool_get", "tool_action"];

export function normalizeToolName(name: string): string {
  return NAMES_WITH_OWN_PREFIX.includes(name) ? name : withoutToolPrefix(name);
}

export function withoutToolPrefix(name: string): string {
  return name.replace(/^tool_/, "");
}

/** "bm_get_text" reads "Get Text". */
export function humanizeToolName(name: string): string {
  return name
    .replace(/^(?:bm|browser)_/, "")
    .replace(/[-_]/g, " ")
    .replace(/[A-Z]/g, " $&")
    .trim()
    .replace(/\b\w/g, (initial) => initial.toUpperCase());
}

/** "mcp:server#create_issue" reads "create issue". */
export function humanizeToolKey(targetKey: string): string {
  return targetKey
    .slice(targetKey.lastIndexOf("#") + 1)
    .replace(/[-_]+/g, " ")
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .trim();
}
