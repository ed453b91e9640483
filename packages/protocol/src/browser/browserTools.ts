/** The tools' names on the port between agent and main process. */
export const BROWSER_TOOLS = {
  RUNTIME_OPEN: "runtime:open",
  RUNTIME_CLOSE: "runtime:close",
  NAVIGATE: "browser_navigate",
  SNAPSHOT: "browser_snapshot",
  GET_TEXT: "browser_get_text",
  GET_CLICKABLE_ELEMENTS: "browser_get_clickable_elements",
  CLICK: "browser_click",
  CLICK_BY_COORDINATES: "browser_click_by_coordinates",
  TYPE: "browser_type",
  SCROLL: "browser_scroll",
  WAIT: "browser_wait",
  SCREENSHOT: "browser_screenshot",
  TABS: "browser_tabs",
  GET_PAGE_CONTENT: "browser_get_page_content",
  NEW_TAB: "browser_new_tab",
  SWITCH_TAB: "browser_switch_tab",
  CLOSE_TAB: "browser_close_tab",
  EVALUATE: "browser_evaluate",
  SHOW_OVERLAY: "browser_show_overlay",
  HIDE_OVERLAY: "browser_hide_overlay",
  GET_DOWNLOADS: "browser_get_downloads",
  GET_SESSION_ID: "browser_get_session_id",
} as const;

/** On the same port, but about no browser: the member's stores, as their list shows them. */
export const LIST_STORES = "stores:list";

export type BrowserToolName = (typeof BROWSER_TOOLS)[keyof typeof BROWSER_TOOLS];

/** Any other kind of address would let the agent read local files, or work the browser's own settings, unasked. */
export function isAgentBrowsableUrl(url: string): boolean {
  return url === "about:blank" || (/^https?:\/\//i.test(url) && URL.canParse(url));
}

/** As an approval names it, and what a yes holds for. A page without a host, such as a "blob:", is known by its address. */
export const websiteOf = ({ url }: { url: string }) => URL.parse(url)?.host || url;
