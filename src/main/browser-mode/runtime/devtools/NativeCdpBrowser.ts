import {
  anyFields,
  type DoneInPage,
  type ExtensionRuntime,
  openRecord,
  type PageInfo,
  type PageSnapshot,
  type PluginAutofillBootstrap,
  type SeenThing,
  z,
} from "@korvane/protocol";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { CdpConnection, type CdpSocket } from "./connection/CdpConnection.ts";
import { CdpError } from "./connection/CdpError.ts";
import { type CdpFields, readRecord, readRecords, requiredString } from "./connection/cdpFields.ts";
import { evaluateInSession } from "./connection/evaluateInSession.ts";
import { bootstrapPluginAutofill } from "./extension/bootstrapPluginAutofill.ts";
import { ExtensionIdentityWriter } from "./extension/ExtensionIdentityWriter.ts";
import { type ObserveExtensionsOptions, observeManagedExtensions } from "./extension/observeManagedExtensions.ts";
import { openSidePanel } from "./extension/openSidePanel.ts";
import { type BootstrapProvider, PluginAutofillWorkerWatch } from "./extension/PluginAutofillWorkerWatch.ts";
import { AwakePages } from "./pages/handling/AwakePages.ts";
import { FramedPage } from "./pages/handling/FramedPage.ts";
import type { Act, MouseButton } from "./pages/handling/inputEvents.ts";
import { type DownloadObserver, installDownloadObserver } from "./pages/handling/installDownloadObserver.ts";
import { interceptRequests, type RequestHandlers } from "./pages/handling/interceptors.ts";
import { isTrueInAnyFrame } from "./pages/handling/isTrueInAnyFrame.ts";
import { PageDialogs } from "./pages/handling/PageDialogs.ts";
import { PageRequests, SMALLEST_FILM } from "./pages/handling/PageRequests.ts";
import { onceThereIsContent, pageActionScript } from "./pages/handling/pageScripts.ts";
import { pictureClip } from "./pages/handling/pictureClip.ts";
import { attachManagedVirtualAuthenticator } from "./pages/handling/virtualAuthenticator.ts";
import { noteWheelBoxes } from "./pages/handling/wheelBoxes.ts";
import type { Point } from "./pages/reading/pageAnswers.ts";
import type { PageActions } from "./pages/reading/pageScriptTerms.ts";
import { type FillOrder, fillPluginAutofillField } from "./plugin-login/fillPluginAutofillField.ts";
import { type DocumentQuestion, resolvePluginAutofillDocument } from "./plugin-login/resolvePluginAutofillDocument.ts";
import { closePageTarget } from "./targets/closePageTarget.ts";
import { NativeRuntimeMonitor, type NativeRuntimeMonitorOptions } from "./targets/NativeRuntimeMonitor.ts";
import { OpeningPages } from "./targets/OpeningPages.ts";
import { withBarePageSession, withPageSession } from "./targets/sessions.ts";
import { getPageTargets, PageTarget } from "./targets/targetInfo.ts";

export interface NativeCdpBrowserOptions {
  /** Where the security-check page and its API are served. */
  shellWebOrigin: string;
  /** Absent while there is no browser server that the extension could talk to. */
  extensionRuntime?: ExtensionRuntime;
  logBrowserMode: LogBrowserMode;
}

/** Of a tab's history. Each page has one, and so has each address that a page gives itself, unless it replaces the last. */
const HistoryEntry = openRecord({ id: z.number(), url: z.string(), title: z.string() });
export type HistoryEntry = z.infer<typeof HistoryEntry>;

const NAVIGATION_TIMEOUT_MS = 20_000;
/** In a security check, which ends within 30 seconds: its store's address if it has passed, else its own. */
const AFTER_CHECK = `new Promise(function look(resolve) {
  const [checking, open, again] = document.querySelectorAll("[data-in=checking], #open, #again");
  if (!checking?.hidden) return setTimeout(look, 50, resolve);
  resolve(again.hidden && open.matches("[href^=http]") ? open.href : location.href);
})`;
const SCREENSHOT_QUALITY = 75;
const SCREENSHOT_TIMEOUT_MS = 20_000;
const SIDE_PANEL_MS = 3000;

/**
 * The handle on one running browser, for as long as its connection lives. Each page operation has a session of its
 * own, so operations may overlap.
 */
export class NativeCdpBrowser {
  readonly dialogs: PageDialogs;
  readonly awakePages: AwakePages;
  readonly requests: PageRequests;
  /** A click beside the panel that slides open could miss, so it waits for this. */
  sidePanelStands: Promise<unknown> = Promise.resolve();
  private readonly openingPages: OpeningPages;
  private readonly identityWriter: ExtensionIdentityWriter;
  /** The pages' ids in the order they opened. */
  private readonly pageOrder = new Set<string>();
  /** Of the tabs that nobody has been told of, the pages that have opened them. */
  private readonly openers = new Map<string, string>();

  static over(socket: CdpSocket, options: NativeCdpBrowserOptions): NativeCdpBrowser {
    const onListenerError = (error: unknown) =>
      options.logBrowserMode("warn", "[native-cdp] event listener failed", summarizeError(error));
    return new NativeCdpBrowser(new CdpConnection(socket, onListenerError), options);
  }

  constructor(
    readonly connection: CdpConnection,
    private readonly options: NativeCdpBrowserOptions,
  ) {
    this.identityWriter = new ExtensionIdentityWriter(connection, options.logBrowserMode, options.extensionRuntime);
    this.dialogs = new PageDialogs(connection);
    this.awakePages = new AwakePages(connection, this.dialogs);
    this.openingPages = new OpeningPages(connection);
    this.requests = new PageRequests(connection, this.openingPages);
    connection.onEvent("Target.targetCreated", ({ targetInfo }) => {
      const page = readRecord(PageTarget, targetInfo);
      if (page) this.pageOrder.add(page.targetId);
      if (page?.openerId) this.openers.set(page.targetId, page.openerId);
    });
    connection.onEvent("Target.targetDestroyed", ({ targetId }) => {
      this.pageOrder.delete(String(targetId));
      this.openers.delete(String(targetId));
    });
  }

  /** Resolves when the browser answers. One that is starting takes commands before it can. */
  async untilStarted(timeoutMs: number): Promise<void> {
    await this.openingPages.follow(timeoutMs);
  }

  isDisconnected(): boolean {
    return this.connection.isClosed();
  }

  onDisconnected(listener: () => void): () => void {
    return this.connection.onClose(listener);
  }

  /** Asks the browser to quit. */
  async requestClose(timeoutMs: number): Promise<void> {
    await this.connection.send("Browser.close", {}, undefined, { timeoutMs });
  }

  /** Lets go of the browser, which keeps running. The watches end with the connection. */
  close(): void {
    this.connection.close();
  }

  /** In the order they opened. The browser doesn't say which is in front: the given one counts as active, else the first. */
  async listPages(activePageId?: string): Promise<PageInfo[]> {
    const targets = await getPageTargets(this.connection);
    for (const { targetId } of targets) this.pageOrder.add(targetId);
    const pages = [...this.pageOrder].flatMap((pageId) => targets.find(({ targetId }) => targetId === pageId) ?? []);
    const activeId = activePageId ?? pages[0]?.targetId;
    return pages.map(({ targetId: pageId, url, title }, index) => ({
      pageId,
      index,
      url,
      title,
      active: pageId === activeId,
    }));
  }

  /** Tells of the pages that this one opens, until the returned function is called. */
  onOpenedBy(pageId: string, listener: (opened: string) => void): () => void {
    return this.connection.onEvent("Target.targetCreated", ({ targetInfo }) => {
      const page = readRecord(PageTarget, targetInfo);
      if (page?.openerId === pageId) listener(page.targetId);
    });
  }

  /** Whether that page has opened tabs since this was last asked. */
  hasOpenedTabs(pageId: string): boolean {
    const opened = [...this.openers].filter(([, openerId]) => openerId === pageId);
    for (const [tab] of opened) this.openers.delete(tab);
    return opened.length > 0;
  }

  /** In front, unless it is to open behind the present tab. */
  async createPage(url = "about:blank", { background = false } = {}): Promise<string> {
    const { targetId } = await this.connection.send("Target.createTarget", { url, background });
    const pageId = requiredString(targetId, "Target.createTarget targetId");
    this.pageOrder.add(pageId);
    return pageId;
  }

  /** Succeeds also when the page has gone by itself: the browser closes a new tab that only brought a download. */
  closePage(pageId: string): Promise<void> {
    return closePageTarget(this.connection, pageId);
  }

  async activatePage(pageId: string): Promise<void> {
    await this.connection.send("Target.activateTarget", { targetId: pageId });
  }

  /** Brings the page back in which the person is, when the agent's has just opened another over it. */
  async uncover(pageId: string, opened: string): Promise<void> {
    // The browser answers once what opens has its window. One of its own covers nothing.
    const findWindow = (targetId: string) => this.connection.send("Browser.getWindowForTarget", { targetId });
    const [window, other] = await Promise.all([findWindow(pageId), findWindow(opened)]);
    if (window.windowId === other.windowId) await this.activatePage(pageId);
  }

  /** Returns when the browser has accepted the new document, which may still be loading. Revives a crashed page. */
  async navigate(pageId: string, url: string): Promise<"page" | "download"> {
    const limit = { timeoutMs: NAVIGATION_TIMEOUT_MS };
    const { errorText, isDownload } = await withBarePageSession(this.connection, pageId, async (sessionId) => {
      const answer = await this.connection.send("Page.navigate", { url }, sessionId, limit);
      // The browser took it for a move within the page, after which many go on showing the order before. What a script has
      // moved is loaded anew without sending a form once more. This ends with the page.
      const expression = "history.replaceState(history.state, ''), location.reload(), new Promise(() => {})";
      if (!answer.loaderId && !answer.errorText) {
        await evaluateInSession(this.connection, sessionId, { expression }, limit).catch(() => {});
      }
      return answer;
    });
    // A download leaves the page as it is, which the browser reports as an aborted navigation.
    if (isDownload === true) return "download";
    if (typeof errorText === "string" && errorText) throw new CdpError("NAVIGATE_FAILED", errorText);
    return "page";
  }

  /** A page that can't tell, as while the shop saves, may hold some. A tab that still waits for its first page doesn't. */
  async mayHoldTypedText(pageId: string): Promise<boolean> {
    const holdsText = await isTrueInAnyFrame(this.connection, pageId, pageActionScript("holdsTypedText"));
    return holdsText ?? !["about:blank", ""].includes(String((await this.shownEntry(pageId))?.url));
  }

  /** All that the agent has filled in there stands in the page still, whatever its address is by now. */
  async holdsAgentsTexts(pageId: string): Promise<boolean> {
    return (await isTrueInAnyFrame(this.connection, pageId, pageActionScript("holdsAgentsTexts"))) === true;
  }

  /** With an empty address in a tab that a page has opened, until its own page has come. */
  async shownEntry(pageId: string): Promise<HistoryEntry | undefined> {
    const { entries, currentIndex } = await withBarePageSession(this.connection, pageId, (sessionId) =>
      this.connection.send("Page.getNavigationHistory", {}, sessionId),
    );
    return readRecords(HistoryEntry, entries)[Number(currentIndex)];
  }

  /** Runs as a user gesture. Gives false, and runs nothing, when `isCurrent` no longer holds once the page is reached. */
  evaluate(pageId: string, expression: string, isCurrent?: () => boolean): Promise<unknown> {
    return withPageSession(this.connection, pageId, async (sessionId) => {
      if (isCurrent && !isCurrent()) return false;
      return evaluateInSession(this.connection, sessionId, { expression, userGesture: true });
    });
  }

  /** Fails for a script that would change anything, before it does. */
  evaluateLook(pageId: string, expression: string): Promise<unknown> {
    return withPageSession(this.connection, pageId, (sessionId) =>
      evaluateInSession(this.connection, sessionId, { expression, throwOnSideEffect: true }),
    );
  }

  /** Writes the page's id where an extension can read it. Ours asks the browser, since a page can rewrite this. */
  async setPageIdentity(pageId: string): Promise<void> {
    await this.evaluateQuietly(pageId, pageActionScript("setPageIdentity", pageId));
  }

  /** For another tab that is to go on from here. A store that has just been launched answers once its first page is there. */
  async addressToGoOn(pageId: string): Promise<string> {
    const url = String(await this.evaluateQuietly(pageId, "location.href"));
    if (!url.startsWith(`${this.options.shellWebOrigin}/security-check`)) return url;
    return String(await this.evaluateQuietly(pageId, AFTER_CHECK, { timeoutMs: 30_000 }));
  }

  /** Any gesture looks as if the person had just pressed something there, until the agent has looked at the page. */
  evaluateQuietly(pageId: string, expression: string, limit?: { timeoutMs: number }): Promise<unknown> {
    return withPageSession(this.connection, pageId, (sessionId) =>
      evaluateInSession(this.connection, sessionId, { expression }, limit),
    );
  }

  /** Gives the page's visible controls fresh indexes, by which the other operations name them. */
  async snapshot(pageId: string): Promise<PageSnapshot> {
    // A page that is just going on has none yet.
    await noteWheelBoxes(this.connection, pageId).catch((error) => {
      if (error instanceof CdpError && error.code === "CDP_COMMAND_TIMEOUT") throw error;
    });
    return this.inFrames(pageId, (page) => page.look());
  }

  private inFrames<Result>(pageId: string, work: (page: FramedPage) => Promise<Result>): Promise<Result> {
    return withPageSession(this.connection, pageId, (sessionId) => work(new FramedPage(this.connection, sessionId)));
  }

  /** Visible or not. */
  hasElement(pageId: string, elementIndex: number): Promise<boolean> {
    return this.inFrames(pageId, (page) => page.has(elementIndex));
  }

  /** What the agent has filled in last: many pages save a field only once it is left. */
  async leaveFields(pageIds: string[]): Promise<void> {
    // It may stand in a frame.
    const leave = (pageId: string) => isTrueInAnyFrame(this.connection, pageId, pageActionScript("leaveField"));
    await Promise.allSettled(pageIds.map(leave));
  }

  /** Fails when the page or the element is no longer what the last snapshot saw, as do `click` and `type`. */
  async elementPoint(pageId: string, elementIndex: number): Promise<Point> {
    return this.inFrames(pageId, (page) => page.aim(elementIndex));
  }

  async click(pageId: string, elementIndex: number, button: MouseButton = "left", clickCount = 1, act: Act = {}) {
    const point = await this.elementPoint(pageId, elementIndex);
    return this.inFrames(pageId, (page) => page.press({ ...point, button, clicks: clickCount, act }));
  }

  /** Of what a click or a text would reach. Fails when they would, because it is no longer what was seen. */
  describeTarget(pageId: string, ...target: Parameters<PageActions["describeTarget"]>): Promise<SeenThing> {
    return this.inFrames(pageId, (page) => page.describe(...target));
  }

  /** In the pixels of a picture. Fails when something else lies there by now than the agent has seen. */
  async clickByCoordinates(pageId: string, x: number, y: number, seenUrl?: string, act: Act = {}) {
    return this.inFrames(pageId, (page) => page.press({ x, y, button: "left", clicks: 1, act }, { seenUrl }));
  }

  /** Replaces what the field holds. Fails when it then holds another text. `ruled` adds what else could refuse it. */
  type(
    pageId: string,
    elementIndex: number,
    text: string,
    submit = false,
    ruled = (script: string) => script,
    act: Act = {},
  ): Promise<DoneInPage> {
    return this.inFrames(pageId, (page) => page.type(elementIndex, { text, submit, ruled, act }));
  }

  /** With an index that element goes to the middle of the view, and the distances don't count. */
  async scroll(pageId: string, deltaX: number, deltaY: number, elementIndex?: number): Promise<void> {
    if (elementIndex !== undefined) return this.inFrames(pageId, (page) => page.scrollTo(elementIndex));
    await this.evaluate(pageId, pageActionScript("scrollWindow", deltaX, deltaY));
  }

  /** Gives whether anything has moved. */
  async scrollByScreen(pageId: string, direction: 1 | -1): Promise<boolean> {
    return this.inFrames(pageId, (page) => page.scrollByScreen(direction));
  }

  async getText(pageId: string, maxLength?: number): Promise<string> {
    return this.inFrames(pageId, (page) => page.text(maxLength));
  }

  /** A JPEG in Base64, without the agent's overlay. Each of its pixels is one of the page's, however large that is shown. */
  async screenshot(pageId: string, fullPage = false): Promise<string> {
    const { data } = await withPageSession(this.connection, pageId, async (sessionId) => {
      const run = (expression: string) => evaluateInSession(this.connection, sessionId, { expression });
      const pixelRatio = await run(onceThereIsContent(pageActionScript("markCapturing", true, fullPage)));
      const limit = { timeoutMs: SCREENSHOT_TIMEOUT_MS };
      const clip = await pictureClip(this.connection, sessionId, { pixelRatio, fullPage });
      const params = { format: "jpeg", quality: SCREENSHOT_QUALITY, captureBeyondViewport: fullPage, clip };
      // Behind another tab or minimized, a page draws only while it is filmed. Two pictures at once would leave it in a wrong size.
      this.connection.send("Page.startScreencast", SMALLEST_FILM, sessionId).catch(() => {});
      try {
        return await this.connection.send("Page.captureScreenshot", params, sessionId, limit);
      } finally {
        this.connection.send("Page.stopScreencast", {}, sessionId).catch(() => {});
        // A document that has gone meanwhile took its mark along.
        await run(pageActionScript("markCapturing", false, fullPage)).catch(() => {});
      }
    });
    return requiredString(data, "Page.captureScreenshot data");
  }

  /** In the protocol's own form. */
  async getCookies(): Promise<CdpFields[]> {
    const { cookies } = await this.connection.send("Storage.getCookies");
    return readRecords(anyFields, cookies);
  }

  /** The browser refuses the whole list when one entry is invalid. */
  async setCookies(cookies: readonly CdpFields[]): Promise<void> {
    await this.connection.send("Storage.setCookies", { cookies });
  }

  async clearCookies(): Promise<void> {
    const cookies = await this.getCookies();
    if (cookies.length > 0) await this.setCookies(cookies.map((cookie) => ({ ...cookie, expires: 0 })));
  }

  interceptRequests(handlers: RequestHandlers): Promise<void> {
    return interceptRequests(this.connection, this.options.shellWebOrigin, handlers);
  }

  installDownloadObserver(observer: DownloadObserver) {
    return installDownloadObserver(this.connection, observer);
  }

  createNativeRuntimeMonitor(options?: NativeRuntimeMonitorOptions): NativeRuntimeMonitor {
    return new NativeRuntimeMonitor(this.connection, options);
  }

  attachManagedVirtualAuthenticator(pageId: string) {
    return attachManagedVirtualAuthenticator(this.connection, pageId);
  }

  observeManagedExtensions(extensionIds: readonly string[], options?: ObserveExtensionsOptions) {
    return observeManagedExtensions(this.connection, extensionIds, options);
  }

  /** Beside the page, which gets its new size once the panel has slid open. One that lies behind another gets it later. */
  async openSidePanel(pageId: string): Promise<void> {
    const resized = "new Promise((done) => addEventListener('resize', done, { once: true }))";
    this.sidePanelStands = this.evaluateQuietly(pageId, resized, { timeoutMs: SIDE_PANEL_MS }).catch(() => {});
    await openSidePanel(this.connection);
  }

  bootstrapPluginAutofill(bootstrap: PluginAutofillBootstrap | null): Promise<boolean> {
    return bootstrapPluginAutofill(this.connection, bootstrap);
  }

  resolvePluginAutofillDocument(question: DocumentQuestion) {
    return resolvePluginAutofillDocument(this.connection, question);
  }

  fillPluginAutofillField(order: FillOrder): Promise<boolean> {
    return fillPluginAutofillField(this.connection, order);
  }

  /** Supplies every worker that our extension starts, until the returned function is called or the browser is gone. */
  watchPluginAutofillWorker(provideBootstrap: BootstrapProvider): () => void {
    const watch = new PluginAutofillWorkerWatch(this.connection, provideBootstrap);
    const dispose = () => watch.dispose();
    this.onDisconnected(dispose);
    return dispose;
  }

  syncExtensionErrorReportIdentity(update: ErrorReportIdentityUpdate): Promise<void> {
    return this.identityWriter.sync(update);
  }
}
