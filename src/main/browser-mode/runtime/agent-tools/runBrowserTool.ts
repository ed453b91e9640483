import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS, type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import { BrowserModeError, browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { BrowserModeManager } from "../BrowserModeManager.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import { ELEMENT_INDEX_ATTRIBUTE } from "../devtools/pages/pageScriptTerms.ts";
import { BrowserToolError, throwIfCancelled } from "./BrowserToolError.ts";
import { ToolPages } from "./ToolPages.ts";
import { ToolParams } from "./ToolParams.ts";
import { unlessDialogOpens } from "./unlessDialogOpens.ts";

export interface BrowserToolCall {
  target: RuntimeTarget;
  tool: string;
  params?: unknown;
  /** Heeded before the tool starts and while it waits; an operation that has started runs to its end. */
  signal?: AbortSignal;
}

interface ToolScope extends Omit<BrowserToolCall, "params"> {
  manager: BrowserModeManager;
  launcher: NativeLayer["launcher"];
  browser: NativeCdpBrowser;
  pages: ToolPages;
  params: ToolParams;
}

type ToolWork = (scope: ToolScope) => unknown;

const TEXT_LENGTH = 5000;
const WAIT_TIMEOUT_MS = 10_000;
const WAIT_PAUSE_MS = 100;

/** Launches the browser first when it is idle. One that is launching or closing is not waited for. */
export async function runBrowserTool(manager: BrowserModeManager, call: BrowserToolCall): Promise<unknown> {
  throwIfCancelled(call.signal);
  // The end of a run must not bring back a browser that the person has closed.
  if (call.tool === BROWSER_TOOLS.HIDE_OVERLAY) return manager.setTargetIdle(call.target);
  const hasLaunched = await manager.ensureRunning(call.target);
  throwIfCancelled(call.signal);
  const browser = await reachBrowser(manager, call.target).catch((cause) => {
    if (!hasLaunched) throw cause;
    // "Unavailable" invites another try, which would start a broken browser again and again.
    throw new BrowserModeError("BROWSER_LAUNCH_FAILED", `The browser did not start: ${errorMessage(cause)}`, { cause });
  });
  return runCdpBrowserTool(manager, browser, call);
}

async function reachBrowser(manager: BrowserModeManager, target: RuntimeTarget): Promise<NativeCdpBrowser> {
  // A store's process runs before its policy and its cookies are in place.
  const isReady = target.kind === "direct" || manager.getStatus(target) === "running";
  const browser = isReady && (await manager.getCdpBrowser(target));
  if (!browser) throw new BrowserToolError("CDP_UNAVAILABLE", "CDP browser instance unavailable");
  return browser;
}

async function runCdpBrowserTool(manager: BrowserModeManager, browser: NativeCdpBrowser, call: BrowserToolCall) {
  const { target, tool, signal } = call;
  const { launcher } = await manager.native.load();
  const ports = [browser.debuggingPort, manager.getBrowserServerPort(), ...(await launcher.getDebuggingPorts())];
  // A browser that was still starting has been waited for, and the user may have stopped meanwhile.
  throwIfCancelled(signal);
  const params = new ToolParams(call.params);
  launcher.activateSession(target);
  launcher.markDownloadFromAgentAction(target, tool, params.record);
  const work = Object.hasOwn(TOOLS, tool) ? TOOLS[tool] : undefined;
  if (!work) throw new BrowserToolError("TOOL_RUNTIME_ERROR", `tool '${tool}' not implemented in CDP runtime`);
  const pages = new ToolPages(browser, manager.pages, runtimeStoreKey(target), ports.filter(Boolean).map(String));
  return work({ ...call, manager, launcher, browser, pages, params });
}

function onPage(work: (pageId: string, scope: ToolScope) => unknown): ToolWork {
  return async (scope) => {
    const pageId = await scope.pages.currentWebPage();
    return unlessDialogOpens(await scope.browser.dialogs.watch(pageId), () => work(pageId, scope));
  };
}

/** Looks at the address again before anything is handed out, since the tab may have moved on meanwhile. */
function fromPage(read: (pageId: string, scope: ToolScope) => unknown): ToolWork {
  return onPage(async (pageId, scope) => {
    const content = await read(pageId, scope);
    await scope.pages.webPage(pageId);
    return content;
  });
}

const TOOLS: Record<string, ToolWork> = {
  async [BROWSER_TOOLS.NAVIGATE]({ browser, pages, params }) {
    const { pageId } = await pages.resolveToolPage();
    const url = pages.openable(params.requiredString("url"));
    const dialogs = await browser.dialogs.watch(pageId);
    if (dialogs.open) await dialogs.dismiss();
    const reached = await unlessDialogOpens(dialogs, () => browser.navigate(pageId, url));
    return reached === "download" ? { isDownload: true } : undefined;
  },
  [BROWSER_TOOLS.SNAPSHOT]: onPage((pageId, { browser }) => browser.snapshot(pageId)),
  [BROWSER_TOOLS.GET_TEXT]: fromPage((pageId, { browser, params }) =>
    browser.getText(pageId, params.number("maxLength") ?? TEXT_LENGTH),
  ),
  [BROWSER_TOOLS.GET_CLICKABLE_ELEMENTS]: onPage(
    async (pageId, { browser }) => (await browser.snapshot(pageId)).elements,
  ),
  [BROWSER_TOOLS.CLICK]: onPage((pageId, { browser, params }) =>
    browser.click(pageId, params.requiredNumber("elementIndex"), params.mouseButton(), params.number("clickCount")),
  ),
  [BROWSER_TOOLS.CLICK_BY_COORDINATES]: onPage((pageId, { browser, params }) =>
    browser.clickByCoordinates(pageId, params.requiredNumber("x"), params.requiredNumber("y")),
  ),
  [BROWSER_TOOLS.TYPE]: onPage((pageId, { browser, params }) =>
    browser.type(pageId, params.requiredNumber("elementIndex"), params.requiredString("text"), params.flag("submit")),
  ),
  [BROWSER_TOOLS.SCROLL]: onPage((pageId, { browser, params }) =>
    browser.scroll(pageId, params.number("deltaX") ?? 0, params.number("deltaY") ?? 300, params.number("elementIndex")),
  ),
  [BROWSER_TOOLS.WAIT]: onPage(waitForElementIndex),
  [BROWSER_TOOLS.SCREENSHOT]: fromPage(takeScreenshot),
  [BROWSER_TOOLS.EVALUATE]: onPage((pageId, { browser, pages, params }) =>
    browser.evaluate(pageId, pages.guarded(params.requiredString("expression"))),
  ),
  async [BROWSER_TOOLS.GET_PAGE_CONTENT]({ browser, pages, params }) {
    const pageId = params.requiredString("pageId");
    const read = () => browser.getText(pageId, params.number("maxLength") ?? TEXT_LENGTH);
    const text = await unlessDialogOpens(await browser.dialogs.watch(pageId), read);
    return { pageId, ...(await pages.webPage(pageId)), text };
  },
  [BROWSER_TOOLS.TABS]: ({ pages }) => pages.list(),
  async [BROWSER_TOOLS.NEW_TAB]({ pages, params }) {
    const reached = await pages.openInNewTab(pages.openable(params.string("url") || "about:blank"));
    return reached === "download" ? { isDownload: true } : undefined;
  },
  [BROWSER_TOOLS.SWITCH_TAB]: ({ pages, params }) => pages.switchTo(params.requiredNumber("index")),
  [BROWSER_TOOLS.CLOSE_TAB]: ({ pages, params }) => pages.close(params.number("index")),
  [BROWSER_TOOLS.SHOW_OVERLAY]: ({ manager, target }) => manager.setTargetBusy(target),
  [BROWSER_TOOLS.GET_DOWNLOADS]: ({ launcher, target }) => ({
    downloads: launcher.getDownloads(runtimeStoreKey(target)),
    downloadDir: launcher.getDownloadDir(runtimeStoreKey(target)),
  }),
  [BROWSER_TOOLS.GET_SESSION_ID]: ({ launcher, target }) => ({
    sessionId: launcher.getActiveSessionId(runtimeStoreKey(target)),
  }),
};

async function takeScreenshot(pageId: string, { browser, params, signal }: ToolScope) {
  const capture = () => browser.screenshot(pageId, params.flag("fullPage"));
  const screenshotData = await capture().catch(async (error) => {
    if (browserModeErrorCode(error) !== "CDP_COMMAND_TIMEOUT") throw error;
    throwIfCancelled(signal);
    // A minimized window draws nothing, so there is no picture until it is shown again.
    await browser.activatePage(pageId);
    return capture();
  });
  return { screenshotData };
}

/** Waits for the element to be in the page, visible or not. */
async function waitForElementIndex(pageId: string, { browser, params, signal }: ToolScope): Promise<void> {
  const index = params.requiredNumber("elementIndex");
  const deadline = performance.now() + (params.number("timeoutMs") ?? WAIT_TIMEOUT_MS);
  const isPresent = `document.querySelector('[${ELEMENT_INDEX_ATTRIBUTE}="${index}"]') !== null`;
  while (performance.now() < deadline) {
    throwIfCancelled(signal);
    const found = await browser.evaluate(pageId, isPresent).catch((error) => {
      // A page between two documents can't answer yet. A browser that has gone never will.
      if (browser.isDisconnected()) throw error;
    });
    if (found === true) return;
    await pause(WAIT_PAUSE_MS);
  }
  throw new BrowserToolError("TOOL_TIMEOUT", `elementIndex ${index} did not become visible`);
}
