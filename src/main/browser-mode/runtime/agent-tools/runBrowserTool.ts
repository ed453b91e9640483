import { setTimeout as pause } from "node:timers/promises";
import {
  BROWSER_TOOLS,
  type BrowserCallName,
  type BrowserParams,
  type BrowserResult,
  browserCalls,
  check,
  isPlainObject,
  type RuntimeTarget,
  runtimeStoreKey,
  type SeenThing,
} from "@korvane/protocol";
import { BrowserModeError } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { BrowserModeManager } from "../BrowserModeManager.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import type { Act } from "../devtools/pages/handling/inputEvents.ts";
import { BrowserToolError, refuse, throwIfCancelled } from "./BrowserToolError.ts";
import { isFilledIn, type PageStep } from "./PageNotes.ts";
import { ToolPages } from "./ToolPages.ts";
import { needsAnswer, tellHoldUp, unlessDialogOpens } from "./unlessDialogOpens.ts";
import { WebPageRule } from "./WebPageRule.ts";

export interface BrowserToolCall {
  target: RuntimeTarget;
  tool: string;
  params?: unknown;
  /** Heeded before the tool starts and while it waits; an operation that has started runs to its end. */
  signal?: AbortSignal;
}

interface ToolScope<Name extends BrowserCallName = BrowserCallName> extends Omit<BrowserToolCall, "params"> {
  manager: BrowserModeManager;
  launcher: NativeLayer["launcher"];
  browser: NativeCdpBrowser;
  pages: ToolPages;
  rule: WebPageRule;
  params: BrowserParams<Name>;
}

/** The others don't need a browser that runs. */
type PageTool = Exclude<
  BrowserCallName,
  "stores:list" | "fields:leave" | "runtime:open" | "runtime:close" | "browser_hide_overlay"
>;
type ToolWork<Name extends PageTool> = (scope: ToolScope<Name>) => BrowserResult<Name> | Promise<BrowserResult<Name>>;

const TEXT_LENGTH = 5000;
const WAIT_TIMEOUT_MS = 10_000;
const WAIT_PAUSE_MS = 100;

/** Launches the browser first when it is idle. One that is launching or closing is not waited for. */
export async function runBrowserTool(manager: BrowserModeManager, given: BrowserToolCall): Promise<unknown> {
  const call = { ...given, params: isPlainObject(given.params) ? given.params : {} };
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
  // A browser that was still starting has been waited for, and the user may have stopped meanwhile.
  throwIfCancelled(signal);
  launcher.activateSession(target);
  const pageId = target.pageId ?? manager.pages.activePageRegistry.get(runtimeStoreKey(target));
  launcher.markDownloadFromAgentAction({ ...target, pageId }, tool, call.params);
  const onOpened = (pageId: string) => {
    // What opens there may turn out to be a download.
    launcher.markDownloadFromAgentAction({ ...target, pageId }, BROWSER_TOOLS.NAVIGATE, {});
  };
  const pages = new ToolPages(browser, manager.pages, target, onOpened);
  const rule = new WebPageRule(manager.getBrowserServerPort());
  try {
    if (!isPageTool(tool)) {
      throw new BrowserToolError("TOOL_RUNTIME_ERROR", `tool '${tool}' not implemented in CDP runtime`);
    }
    return await carryOut(tool, call.params, { ...call, manager, launcher, browser, pages, rule });
  } catch (error) {
    return tellHoldUp(error, browser.dialogs, pageId);
  }
}

const isPageTool = (tool: string): tool is keyof typeof TOOLS => Object.hasOwn(TOOLS, tool);

async function carryOut<Name extends PageTool>(tool: Name, given: unknown, scope: Omit<ToolScope, "params">) {
  const params = check(browserCalls[tool].params, given);
  if (params.ok) return TOOLS[tool]({ ...scope, params: params.value });
  // A browser without a page gets one all the same.
  await scope.pages.currentPage();
  const [issue] = params.issues;
  return refuse(`${issue?.path} ${issue?.message}`);
}

type PageWork<Name extends PageTool> = (
  pageId: string,
  scope: ToolScope<Name>,
  act: Act,
) => Promise<BrowserResult<Name>>;
interface PageUse<Params> {
  /** Of a press: what it is to reach. */
  aim?(params: Params): Aim;
  /** Of an act: how much later the page may begin to fetch what comes of it. */
  fetchesWithin?: number;
}

/** Every tool that reads a page or works in it goes through here. One that names no page means the current one. */
function onPage<Name extends PageTool>(
  work: PageWork<Name>,
  { aim, fetchesWithin }: PageUse<BrowserParams<Name>> = {},
): ToolWork<Name> {
  return async (scope) => {
    const { browser, pages, rule, params } = scope;
    const { pageId, url } = await ("pageId" in params ? pages.describe(`${params.pageId}`) : pages.currentPage());
    rule.assertWebPage(url);
    await browser.awakePages.wake(pageId, pages.isInFront(pageId));
    if (aim) await browser.sidePanelStands;
    const dialogs = await browser.dialogs.watch(pageId);
    if (dialogs.open?.isTold && !needsAnswer(dialogs.open)) {
      // The page then goes on, perhaps to another address.
      await browser.requests.follow(pageId, ACTS.fetchesWithin, () => dialogs.dismiss());
    }
    // Where the page is, it knows at any time.
    const isLook = "isLook" in params && params.isLook === true;
    const target = aim?.(params);
    const seen = target && (await unlessDialogOpens(dialogs, () => lookAtTarget(pageId, scope, target)));
    // The work itself tells of a dialog: nothing has been done yet.
    if (!target && !isLook) await unlessDialogOpens(dialogs, () => browser.requests.settled(pageId)).catch(() => {});
    throwIfCancelled(scope.signal);
    if (seen && target.isPress) await pages.notes.requireStay(pageId, seen);
    const step = seen && stepOf(seen, "text" in params, target.isPress);
    if (step) pages.notes.add(pageId, step);
    const isAct = fetchesWithin !== undefined && !isLook;
    // Only of a press it is known when the page has got it.
    const act: Act = { isDone: !aim, isBesideWork: isFilledIn(pages.notes.update(pageId)) };
    const outcome = { act: isAct ? act : undefined, isQuiet: isLook };
    const run = () => unlessDialogOpens(dialogs, () => work(pageId, scope, act), outcome);
    const done = isAct && !dialogs.open ? browser.requests.follow(pageId, fetchesWithin, run) : run();
    const result = await done.finally(() => isLook || pages.notes.leave(pageId));
    // The tab may have moved on meanwhile, and then this is the content of the next page. A press tells only of the one before.
    if (result !== undefined && !aim) rule.assertWebPage((await pages.describe(pageId)).url);
    return result;
  };
}

/** What a press or a text does in its page, if more than to look. */
function stepOf({ shows, isChoice }: SeenThing, isText: boolean, isPress = false): PageStep | undefined {
  if (shows) return undefined;
  if (isChoice) return "choose";
  if (isText) return isPress ? "send" : "fill";
  return "press";
}

/** Most pages begin at once. */
const ACTS = { fetchesWithin: 50 };
/** Many pages wait for a further tick, and longer for a further letter, before they begin to search. */
const PRESSES = { fetchesWithin: 350 };
const TYPES = { fetchesWithin: 700 };

/** A click on what takes a file would open the system's dialog in front of the person. */
function clicking<Name extends "browser_click" | "browser_click_by_coordinates">(work: PageWork<Name>): ToolWork<Name> {
  return onPage<Name>(
    async (pageId, scope, act) => {
      const dialogs = await scope.browser.dialogs.watch(pageId);
      return scope.pages.keepInFront(() => dialogs.refuseFiles(() => work(pageId, scope, act)));
    },
    { ...PRESSES, aim: (params) => ({ ...params, isPress: true }) },
  );
}

const TOOLS: { [Name in PageTool]: ToolWork<Name> } = {
  async [BROWSER_TOOLS.NAVIGATE]({ browser, pages, rule, params, signal }) {
    const { pageId } = await pages.currentPage();
    const url = rule.openable(params.url);
    const dialogs = await browser.dialogs.watch(pageId);
    // One that the agent hasn't heard of may say that its last text wasn't saved.
    if (dialogs.open?.isTold) await dialogs.dismiss();
    if (dialogs.open?.type === "print" && dialogs.open.isTold) return pages.openInNewTab(url, true);
    const isFillingIn = pages.notes.update(pageId).use === "filled in";
    const leaveField = () => browser.requests.follow(pageId, ACTS.fetchesWithin, () => browser.leaveFields([pageId]));
    if (isFillingIn) await unlessDialogOpens(dialogs, leaveField);
    // What the agent has just typed or pressed there may still be on its way to the shop. The person may type meanwhile.
    await unlessDialogOpens(dialogs, () => browser.requests.settled(pageId));
    throwIfCancelled(signal);
    const isNeeded = () => isFillingIn || browser.mayHoldTypedText(pageId);
    if (params.sparesTypedText && (await unlessDialogOpens(dialogs, isNeeded))) return pages.openInNewTab(url, true);
    const leave = () => pages.stayIfAsked(dialogs, () => pages.navigate(pageId, url));
    const reached = await unlessDialogOpens(dialogs, leave, { act: { isDone: true } });
    return reached === "download" ? { isDownload: true } : undefined;
  },
  // With a target it tells only of that, and the last snapshot stays the one that counts.
  [BROWSER_TOOLS.SNAPSHOT]: onPage(async (pageId, scope): Promise<BrowserResult<"browser_snapshot">> => {
    const { browser, manager, target, params } = scope;
    const seen = await lookAtTarget(pageId, scope, params);
    if (seen) return seen;
    const snapshot = await browser.snapshot(pageId);
    const openedTab = browser.hasOpenedTabs(pageId) || undefined;
    return { ...snapshot, openedTab, storeName: manager.storeNameOf(target) };
  }),
  [BROWSER_TOOLS.GET_TEXT]: onPage(readText),
  [BROWSER_TOOLS.GET_CLICKABLE_ELEMENTS]: onPage(
    async (pageId, { browser }) => (await browser.snapshot(pageId)).elements,
  ),
  [BROWSER_TOOLS.CLICK]: clicking((pageId, { browser, params }, act) =>
    browser.click(pageId, params.elementIndex, params.button, params.clickCount, act),
  ),
  [BROWSER_TOOLS.CLICK_BY_COORDINATES]: clicking((pageId, { browser, params }, act) =>
    browser.clickByCoordinates(pageId, params.x, params.y, params.seenUrl, act),
  ),
  [BROWSER_TOOLS.TYPE]: onPage(
    (pageId, { browser, rule, params: { elementIndex, text, submit, seenUrl } }, act) => {
      // Since the last look, whoever has opened this tab may have led it elsewhere.
      const guarded = (script: string) => rule.guarded(script, seenUrl);
      return browser.type(pageId, elementIndex, text, submit, guarded, act);
    },
    { ...TYPES, aim: (params) => ({ ...params, isPress: params.submit }) },
  ),
  [BROWSER_TOOLS.SCROLL]: onPage(async (pageId, { browser, params }) => {
    const { direction, deltaX = 0, deltaY = 300, elementIndex } = params;
    if (direction && elementIndex === undefined) return browser.scrollByScreen(pageId, direction === "up" ? -1 : 1);
    await browser.scroll(pageId, deltaX, deltaY, elementIndex);
  }, ACTS),
  [BROWSER_TOOLS.WAIT]: onPage(waitForElementIndex),
  [BROWSER_TOOLS.SCREENSHOT]: onPage(async (pageId, { browser, params }) => ({
    screenshotData: await browser.screenshot(pageId, params.fullPage),
  })),
  [BROWSER_TOOLS.EVALUATE]: onPage(async (pageId, { browser, pages, rule, params: { expression, seenUrl } }) => {
    // In braces, what it declares is in nobody's way later, and no page can read it when the script is refused.
    const script = rule.guarded(`{${expression}\n}`, seenUrl);
    // Ours are for no page that was seen.
    if (seenUrl === undefined) return browser.evaluate(pageId, script);
    try {
      return await browser.evaluateLook(pageId, script);
    } catch (error) {
      // Any other is the script's own, and would only come again.
      if (!errorMessage(error).startsWith("EvalError")) throw error;
      pages.notes.add(pageId, "press");
      return browser.evaluate(pageId, script);
    }
  }, ACTS),
  [BROWSER_TOOLS.GET_PAGE_CONTENT]: onPage(async (pageId, scope) => {
    const text = await readText(pageId, scope);
    return { ...(await scope.pages.describe(pageId)), text };
  }),
  [BROWSER_TOOLS.TABS]: async ({ pages, target }) =>
    (await pages.list()).map((tab) => (tab.pageId === target.pageId ? { ...tab, isYours: true } : tab)),
  async [BROWSER_TOOLS.NEW_TAB]({ manager, target, pages, rule, params: { url, isBehind, begins } }) {
    if (!begins) return pages.openInNewTab(url ? rule.openable(url) : "about:blank", isBehind);
    const startUrl = begins === "atStart" ? manager.startPageOf(target) : "about:blank";
    const begun = await (begins === "whereLeft" ? pages.goOn(url) : pages.begin(startUrl));
    return "pageId" in begun ? { ...begun, earlier: await pages.notes.tellWork(begun.pageId) } : begun;
  },
  [BROWSER_TOOLS.SWITCH_TAB]: ({ pages, params }) => {
    // Whoever stays behind can go to the one in front.
    if (!params.pageId && !params.isBehind && params.index === undefined) refuse("index is required");
    return pages.switchTo(params);
  },
  [BROWSER_TOOLS.CLOSE_TAB]: ({ pages, params }) => pages.close(params),
  [BROWSER_TOOLS.SHOW_OVERLAY]: ({ manager, target }) => manager.setTargetBusy(target),
  [BROWSER_TOOLS.GET_DOWNLOADS]: ({ launcher, target }) => ({
    downloads: launcher.getDownloads(runtimeStoreKey(target)),
    downloadDir: launcher.getDownloadDir(runtimeStoreKey(target)),
  }),
  [BROWSER_TOOLS.GET_SESSION_ID]: ({ launcher, target }) => ({
    sessionId: launcher.getActiveSessionId(runtimeStoreKey(target)),
  }),
};

/** What a press or a text is to reach. Without an element and a point: nothing. */
type Aim = BrowserParams<"browser_snapshot">;

/** Fails when a click or a text would reach something else than the agent has seen. */
async function lookAtTarget(
  pageId: string,
  { browser, rule }: Pick<ToolScope, "browser" | "rule">,
  { elementIndex, x, y, isPress = false, beside, seenUrl }: Aim,
): Promise<SeenThing | undefined> {
  const point = x !== undefined && y !== undefined && { x, y, seenUrl };
  const target = elementIndex === undefined ? point : { elementIndex, isPress };
  if (!target) return undefined;
  const seen = await browser.describeTarget(pageId, { ...target, beside });
  // All that was the page's own word.
  await browser.evaluate(pageId, rule.guarded("", seenUrl));
  return seen;
}

function readText(pageId: string, { browser, params }: ToolScope<"browser_get_text" | "browser_get_page_content">) {
  return browser.getText(pageId, params.maxLength ?? TEXT_LENGTH);
}

/** Waits for the element to be in the page, visible or not. */
async function waitForElementIndex(pageId: string, { browser, params, signal }: ToolScope<"browser_wait">) {
  const { elementIndex: index, timeoutMs = WAIT_TIMEOUT_MS } = params;
  const deadline = performance.now() + timeoutMs;
  while (performance.now() < deadline) {
    throwIfCancelled(signal);
    const found = await browser.hasElement(pageId, index).catch((error) => {
      // A page between two documents can't answer yet. A browser that has gone never will.
      if (browser.isDisconnected()) throw error;
    });
    if (found === true) return;
    await pause(WAIT_PAUSE_MS);
  }
  throw new BrowserToolError("TOOL_TIMEOUT", `elementIndex ${index} did not become visible`);
}
