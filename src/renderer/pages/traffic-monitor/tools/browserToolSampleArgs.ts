import type { BrowserToolName } from "@korvane/protocol";

const SAMPLE_URL = "https://example.com/";

export const browserToolSampleArgs: Record<BrowserToolName, object> = {
  "runtime:open": {},
  "runtime:close": {},
  browser_navigate: { url: SAMPLE_URL, waitUntil: "load" },
  browser_snapshot: {},
  browser_get_text: { maxLength: 2000 },
  browser_get_clickable_elements: {},
  browser_click: { elementIndex: 0, button: "left", clickCount: 1 },
  browser_click_by_coordinates: { x: 240, y: 320, button: "left", clickCount: 1 },
  browser_type: { selector: "input", text: "", submit: false },
  browser_scroll: { deltaY: 640 },
  browser_wait: { selector: "body", state: "visible", timeoutMs: 10_000 },
  browser_screenshot: { fullPage: true },
  browser_tabs: {},
  browser_get_page_content: { pageId: "page_active", maxLength: 4000 },
  browser_new_tab: { url: SAMPLE_URL },
  browser_switch_tab: { index: 0 },
  browser_close_tab: { index: 0 },
  browser_evaluate: { expression: "document.title", timeoutMs: 10_000 },
  browser_show_overlay: {},
  browser_hide_overlay: {},
  browser_get_downloads: {},
  browser_get_session_id: {},
};
