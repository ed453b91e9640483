import { setTimeout as pause } from "node:timers/promises";
import { BROWSER_TOOLS, type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import { BrowserModeError, browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { BrowserModeManager } from "../BrowserModeManager.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { Act } from "../devtools/pages/handling/inputEvents.ts";
import type { SeenThing } from "../devtools/pages/reading/pageAnswers.ts";
import { ELEMENT_INDEX_ATTRIBUTE, type SeenPoint } from "../devtools/pages/reading/pageScriptTerms.ts";
import { BrowserToolError, throwIfCancelled } from "./BrowserToolError.ts";
import { ToolPages } from "./ToolPages.ts";
import { ToolParams } from "./ToolParams.ts";
import { needsAnswer, tellHoldUp, unlessDialogOpens } from "./unlessDialogOpens.ts";
import { WebPageRule } from "./WebPageRule.ts";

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
  rule: WebPageRule;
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
  if (call.tool === BROWSER_TOOLS.HIDE_OVERLAY) {
    manager.setTargetIdle(call.target);
    const isDone = new ToolParams(call.params).flag("isDone");
    return isDone ? (await manager.getCdpBrowser(call.target))?.leaveFields() : undefined;
  }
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
  // A browser that was still starting has been waited for, and the user may have stopped meanwhile.
  throwIfCancelled(signal);
  const params = new ToolParams(call.params);
  launcher.activateSession(target);
  const pageId = target.pageId ?? manager.pages.activePageRegistry.get(runtimeStoreKey(target));
  launcher.markDownloadFromAgentAction({ ...target, pageId }, tool, params.record);
  const work = Object.hasOwn(TOOLS, tool) ? TOOLS[tool] : undefined;
  if (!work) throw new BrowserToolError("TOOL_RUNTIME_ERROR", `tool '${tool}' not implemented in CDP runtime`);
  const onOpened = (pageId: string) => {
    // What opens there may turn out to be a download.
    launcher.markDownloadFromAgentAction({ ...target, pageId }, BROWSER_TOOLS.NAVIGATE, {});
  };
  const pages = new ToolPages({ browser, livePages: manager.pages, target, onOpened });
  const rule = new WebPageRule(manager.getBrowserServerPort());
  try {
    return await work({ ...call, manager, launcher, browser, pages, rule, params });
  } catch (error) {
    return tellHoldUp(error, browser.dialogs, pageId);
  }
}

type PageWork = (pageId: string, scope: ToolScope, act: Act) => unknown;
interface PageUse {
  choosePage?(scope: ToolScope): string;
  presses?: boolean;
  /** Of an act: how much later the page may begin to fetch what comes of it. */
  fetchesWithin?: number;
}

/** Every tool that reads a page or works in it goes through here. Without a choice it is the current page. */
function onPage(work: PageWork, { choosePage, presses, fetchesWithin }: PageUse = {}): ToolWork {
  return async (scope) => {
    const { browser, pages, rule } = scope;
    const { pageId, url } = await (choosePage ? pages.describe(choosePage(scope)) : pages.currentPage());
    rule.assertWebPage(url);
    await browser.awakePages.wake(pageId, pages.isInFront(pageId));
    if (presses) await browser.sidePanelStands;
    const dialogs = await browser.dialogs.watch(pageId);
    if (dialogs.open?.isTold && !needsAnswer(dialogs.open)) {
      // The page then goes on, perhaps to another address.
      await browser.requests.follow(pageId, ACTS.fetchesWithin, () => dialogs.dismiss());
    }
    // Where the page is, it knows at any time.
    const asksPlace = scope.params.flag("isLook");
    if (presses) await unlessDialogOpens(dialogs, () => lookAtTarget(pageId, scope));
    // The work itself tells of a dialog: nothing has been done yet.
    else if (!asksPlace) await unlessDialogOpens(dialogs, () => browser.requests.settled(pageId)).catch(() => {});
    throwIfCancelled(scope.signal);
    const isAct = fetchesWithin !== undefined && !asksPlace;
    // Only of a press it is known when the page has got it.
    const act: Act = { isDone: !presses };
    const outcome = { act: isAct ? act : undefined, isQuiet: asksPlace };
    const run = () => unlessDialogOpens(dialogs, () => work(pageId, scope, act), outcome);
    const result = await (isAct && !dialogs.open ? browser.requests.follow(pageId, fetchesWithin, run) : run());
    // The tab may have moved on meanwhile, and then this is the content of the next page. A press tells only of the one before.
    if (result !== undefined && !presses) rule.assertWebPage((await pages.describe(pageId)).url);
    return result;
  };
}

/** Most pages begin at once. */
const ACTS = { fetchesWithin: 50 };
/** Many pages wait for a further tick, and longer for a further letter, before they begin to search. */
const PRESSES = { presses: true, fetchesWithin: 350 };
const TYPES = { presses: true, fetchesWithin: 700 };

/** A click on what takes a file would open the system's dialog in front of the person. */
function clicking(work: (...use: Parameters<PageWork>) => Promise<unknown>): ToolWork {
  return onPage(async (pageId, scope, act) => {
    const dialogs = await scope.browser.dialogs.watch(pageId);
    return scope.pages.keepInFront(() => dialogs.refuseFiles(() => work(pageId, scope, act)));
  }, PRESSES);
}

const TOOLS: Record<string, ToolWork> = {
  async [BROWSER_TOOLS.NAVIGATE]({ browser, pages, rule, params, signal }) {
    const { pageId } = await pages.currentPage();
    const url = rule.openable(params.requiredString("url"));
    const dialogs = await browser.dialogs.watch(pageId);
    // One that the agent hasn't heard of may say that its last text wasn't saved.
    if (dialogs.open?.isTold) await dialogs.dismiss();
    if (dialogs.open?.type === "print" && dialogs.open.isTold) return pages.openInNewTab(url, true);
    // What the agent has just typed or pressed there may still be on its way to the shop. The person may type meanwhile.
    await unlessDialogOpens(dialogs, () => browser.requests.settled(pageId));
    throwIfCancelled(signal);
    const isNeeded = () => browser.mayHoldTypedText(pageId);
    if (params.flag("sparesTypedText") && (await unlessDialogOpens(dialogs, isNeeded))) {
      return pages.openInNewTab(url, true);
    }
    const leave = () => pages.stayIfAsked(dialogs, () => pages.navigate(pageId, url));
    const reached = await unlessDialogOpens(dialogs, leave, { act: { isDone: true } });
    return reached === "download" ? { isDownload: true } : undefined;
  },
  // With a target it tells only of that, and the last snapshot stays the one that counts.
  [BROWSER_TOOLS.SNAPSHOT]: onPage(async (pageId, scope) => {
    const { browser, manager, target } = scope;
    const seen = await lookAtTarget(pageId, scope);
    return seen ?? { ...(await browser.snapshot(pageId)), ...manager.storeNameOf(target) };
  }),
  [BROWSER_TOOLS.GET_TEXT]: onPage(readText),
  [BROWSER_TOOLS.GET_CLICKABLE_ELEMENTS]: onPage(
    async (pageId, { browser }) => (await browser.snapshot(pageId)).elements,
  ),
  [BROWSER_TOOLS.CLICK]: clicking((pageId, { browser, params }, act) => {
    const [index, clicks] = [params.requiredNumber("elementIndex"), params.number("clickCount")];
    return browser.click(pageId, index, params.mouseButton(), clicks, act);
  }),
  [BROWSER_TOOLS.CLICK_BY_COORDINATES]: clicking((pageId, { browser, params }, act) => {
    const { x, y, seenUrl } = seenPoint(params);
    return browser.clickByCoordinates(pageId, x, y, seenUrl, act);
  }),
  [BROWSER_TOOLS.TYPE]: onPage((pageId, { browser, rule, params }, act) => {
    const [index, text] = [params.requiredNumber("elementIndex"), params.requiredString("text")];
    // Since the last look, whoever has opened this tab may have led it elsewhere.
    const guarded = (script: string) => rule.guarded(script, params.string("seenUrl"));
    return browser.type(pageId, index, text, params.flag("submit"), guarded, act);
  }, TYPES),
  [BROWSER_TOOLS.SCROLL]: onPage((pageId, { browser, params }) => {
    const elementIndex = params.number("elementIndex");
    const direction = params.string("direction");
    if (direction && elementIndex === undefined) return browser.scrollByScreen(pageId, direction === "up" ? -1 : 1);
    return browser.scroll(pageId, params.number("deltaX") ?? 0, params.number("deltaY") ?? 300, elementIndex);
  }, ACTS),
  [BROWSER_TOOLS.WAIT]: onPage(waitForElementIndex),
  [BROWSER_TOOLS.SCREENSHOT]: onPage(takeScreenshot),
  [BROWSER_TOOLS.EVALUATE]: onPage(async (pageId, { browser, rule, params }) => {
    const [script, seenUrl] = [params.requiredString("expression"), params.string("seenUrl")];
    // A page can read the functions that a script declares, even when that is refused.
    if (seenUrl !== undefined) await browser.evaluate(pageId, rule.guarded("", seenUrl));
    return browser.evaluate(pageId, rule.guarded(script, seenUrl));
  }, ACTS),
  [BROWSER_TOOLS.GET_PAGE_CONTENT]: onPage(
    async (pageId, scope) => {
      const text = await readText(pageId, scope);
      return { ...(await scope.pages.describe(pageId)), text };
    },
    { choosePage: ({ params }) => params.requiredString("pageId") },
  ),
  [BROWSER_TOOLS.TABS]: ({ pages }) => pages.list(),
  [BROWSER_TOOLS.NEW_TAB]: ({ pages, rule, params }) =>
    params.flag("isLikeInFront")
      ? pages.openLikeInFront()
      : pages.openInNewTab(rule.openable(params.string("url") || "about:blank"), params.flag("isBehind")),
  [BROWSER_TOOLS.SWITCH_TAB]: ({ pages, params }) => {
    const [pageId, isBehind] = [params.string("pageId"), params.flag("isBehind")];
    // Whoever stays behind can go to the one in front.
    const index = pageId || isBehind ? params.number("index") : params.requiredNumber("index");
    return pages.switchTo({ pageId, index }, isBehind);
  },
  [BROWSER_TOOLS.CLOSE_TAB]: ({ pages, params }) =>
    pages.close({ pageId: params.string("pageId"), index: params.number("index") }),
  [BROWSER_TOOLS.SHOW_OVERLAY]: ({ manager, target }) => manager.setTargetBusy(target),
  [BROWSER_TOOLS.GET_DOWNLOADS]: ({ launcher, target }) => ({
    downloads: launcher.getDownloads(runtimeStoreKey(target)),
    downloadDir: launcher.getDownloadDir(runtimeStoreKey(target)),
  }),
  [BROWSER_TOOLS.GET_SESSION_ID]: ({ launcher, target }) => ({
    sessionId: launcher.getActiveSessionId(runtimeStoreKey(target)),
  }),
};

/** Fails when a click or a text would reach something else than the agent has seen. */
async function lookAtTarget(
  pageId: string,
  { browser, rule, tool, params }: ToolScope,
): Promise<SeenThing | undefined> {
  if (tool === BROWSER_TOOLS.TYPE) params.requiredString("text");
  const elementIndex = params.number("elementIndex");
  const isPress = tool === BROWSER_TOOLS.CLICK || params.flag("submit") || params.flag("isPress");
  if (elementIndex === undefined && params.number("x") === undefined) return undefined;
  const target = elementIndex === undefined ? seenPoint(params) : { elementIndex, isPress };
  const seen = await browser.describeTarget(pageId, { ...target, beside: params.string("beside") });
  // All that was the page's own word.
  await browser.evaluate(pageId, rule.guarded("", params.string("seenUrl")));
  return seen;
}

function seenPoint(params: ToolParams): SeenPoint {
  return { x: params.requiredNumber("x"), y: params.requiredNumber("y"), seenUrl: params.string("seenUrl") };
}

function readText(pageId: string, { browser, params }: ToolScope): Promise<string> {
  return browser.getText(pageId, params.number("maxLength") ?? TEXT_LENGTH);
}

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
