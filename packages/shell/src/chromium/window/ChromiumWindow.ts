import { randomUUID } from "node:crypto";
import type { Loss } from "../../api/app.ts";
import type { Platform } from "../../api/platform.ts";
import type { Port } from "../../api/port.ts";
import type { Rect, WindowEvents, WindowOptions } from "../../api/windows.ts";
import type { ClosableWindow } from "../../app/closeWindows.ts";
import { Emitter, isAllowed } from "../../Emitter.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import { addressOf, destroyedWindowError } from "../../windowTerms.ts";
import type { CloseKey } from "../bridge/bridgeWorldTerms.ts";
import { PageBridge } from "../bridge/PageBridge.ts";
import type { PageTarget, Tenant } from "../ChromiumBrowser.ts";
import { closeTarget } from "../devtools/closeTarget.ts";
import { guardFrames } from "./guardFrames.ts";
import { HangWatch } from "./HangWatch.ts";
import type { NativeWindow } from "./NativeWindow.ts";
import { PageLoading } from "./PageLoading.ts";
import { reduceTransparency } from "./reduceTransparency.ts";
import { WindowFrame } from "./WindowFrame.ts";
import { watchConsole } from "./watchConsole.ts";

/** What a window needs from, and tells to, the list that it is in. */
export interface WindowHost {
  platform: Platform;
  channels: ChannelTable;
  previewOrigin: string;
  onFocusChanged(window: ChromiumWindow, focused: boolean): void;
  onPageGone(window: ChromiumWindow, loss: Loss): void;
  openLink(url: string): void;
}

/** A page that hangs can't run its unload handlers. */
const UNLOAD_TIMEOUT_MS = 2000;

/** A window and its one page. It can be used at once: what needs the real window waits for it. */
export class ChromiumWindow extends Emitter<WindowEvents> implements ClosableWindow, Tenant {
  readonly bridge: PageBridge;
  readonly #frame: WindowFrame;
  readonly #loading: PageLoading;
  #target: PageTarget | undefined;
  #hangWatch: HangWatch | undefined;
  #processId: number | undefined;
  #isDestroyed = false;
  #isCrashed = false;
  #wasReadyToShow = false;

  constructor(
    readonly id: number,
    private readonly options: WindowOptions,
    private readonly bridgeScript: string,
    private readonly host: WindowHost,
  ) {
    super();
    this.#frame = new WindowFrame(options, (event) => {
      if (!this.#isDestroyed) this.emit(event);
    });
    this.#loading = new PageLoading(addressOf(options));
    this.bridge = new PageBridge(host.channels, () => ({ window: this, isMainFrame: true, url: this.url() }));
    this.#hearLoading();
    this.#hearBridge();
  }

  /** The page's line to the browser, once there is one. */
  get target(): PageTarget | undefined {
    return this.#target;
  }

  url(): string {
    return this.#loading.url;
  }

  processId(): number | undefined {
    return this.#processId;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  isVisible(): boolean {
    return !this.#isDestroyed && this.#frame.isVisible;
  }

  isMinimized(): boolean {
    return this.#frame.flags.minimized;
  }

  isMaximized(): boolean {
    return this.#frame.flags.maximized;
  }

  isFullScreen(): boolean {
    return this.#frame.flags.fullScreen;
  }

  isLoadingMainFrame(): boolean {
    return this.#loading.isLoading;
  }

  isCrashed(): boolean {
    return this.#isCrashed;
  }

  reload(): void {
    if (!this.#target) return;
    // Both at once, so that what is sent right after this waits for the new page.
    this.#isCrashed = false;
    this.#loading.isLoading = true;
    this.#target.page.post("Page.reload");
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    this.#frame.show();
  }

  hide(): void {
    this.host.onFocusChanged(this, false);
    this.#frame.hide();
  }

  focus(): void {
    if (!this.isVisible() || this.isMinimized()) return;
    this.#frame.whileVisible((window) => window.activate());
    this.host.onFocusChanged(this, true);
  }

  moveTop(): void {
    this.#frame.whileVisible((window) => window.raise());
  }

  minimize(): void {
    this.host.onFocusChanged(this, false);
    this.#frame.change({ minimized: true });
  }

  restore(): void {
    this.#frame.change({ minimized: false });
  }

  maximize(): void {
    this.#frame.change({ minimized: false, maximized: true });
  }

  unmaximize(): void {
    this.#frame.change({ maximized: false });
  }

  setFullScreen(on: boolean): void {
    this.#frame.change({ fullScreen: on });
  }

  setAlwaysOnTop(on: boolean): void {
    this.#frame.keepAbove(on);
  }

  bounds(): Rect {
    return { ...this.#frame.bounds };
  }

  setBounds(bounds: Rect): void {
    this.#frame.setBounds(bounds);
  }

  close(): void {
    this.tryClose();
  }

  tryClose(): boolean {
    // Unlike closing the target, this runs the page's `beforeunload` listeners, which send its last requests.
    return this.#closeIfAllowed(() => this.#target?.page.post("Page.close"));
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#closeTarget();
    this.#end();
  }

  openDevTools(): void {
    this.#frame.whenOpen(async () => {
      // Without a screen nobody could see them, and they cost a process.
      if (this.#target?.isHeadless === false)
        this.#target.browser.post("Target.openDevTools", { targetId: this.#target.id });
    });
  }

  send(channel: string, payload?: unknown): void {
    this.#refuseWhenDestroyed();
    this.bridge.send(channel, payload);
  }

  sendPort(channel: string, payload: unknown, port: Port): void {
    this.#refuseWhenDestroyed();
    this.bridge.send(channel, payload, port);
  }

  prepare(target: PageTarget): void {
    const { page, id } = target;
    this.#target = target;
    page.on("detached", () => this.#end());
    this.#loading.watch(page, id);
    watchConsole(
      page,
      () => this.bridge.contextId,
      (line) => this.emit("console", line),
    );
    for (const domain of ["Runtime", "Page", "DOM", "Inspector"]) page.post(`${domain}.enable`);
    page.post("Debugger.enable", { maxScriptsCacheSize: 0 });
    if (target.isHeadless) page.post("Emulation.setFocusEmulationEnabled", { enabled: true });
    const pressMark = randomUUID();
    const { title } = this.options;
    this.bridge.install(page, id, this.bridgeScript, { platform: this.host.platform, title, pressMark });
    guardFrames(target.pipe, page, {
      previewOrigin: this.host.previewOrigin,
      pressMark,
      presses: target.presses,
      onCloseKey: (key) => void this.#onCloseKeyInFrame(key),
      onPreviewWish: (wish) => void this.bridge.call("passOnWish", wish),
    });
  }

  async moveIn(window: NativeWindow): Promise<void> {
    if (this.#isDestroyed) this.#closeTarget();
    else await this.#frame.attach(window);
  }

  onLoadFailed(error: string): void {
    this.#loading.fail(error);
  }

  onCrashed(loss: Loss): void {
    this.#isCrashed = true;
    this.#processId = undefined;
    this.#stopHangWatch();
    this.bridge.lose();
    if (this.#loading.isLoading) this.#loading.stop();
    if (!this.#isDestroyed) this.host.onPageGone(this, loss);
  }

  #hearLoading(): void {
    const loading = this.#loading;
    loading.on("navigation-started", (navigation) => this.emit("navigation-started", navigation));
    loading.on("failed-loading", (error) => this.emit("failed-loading", error));
    loading.on("stopped-loading", () => this.emit("stopped-loading"));
    loading.on("finished-loading", () => {
      this.#armCloseQuestion();
      this.emit("finished-loading");
      void this.#afterLoad();
    });
    loading.on("close-wanted", () => this.#closeIfAllowed(() => this.#closeTarget()));
  }

  #hearBridge(): void {
    this.bridge.on("connected", () => {
      this.#isCrashed = false;
      this.#armCloseQuestion();
      // No event tells that a window was moved, so its frame is also read at each ping.
      const readFrame = () => this.#frame.refresh();
      if (this.#target) this.#hangWatch ??= new HangWatch(this.#target.page, (event) => this.emit(event), readFrame);
    });
    this.bridge.on("report", (report) => {
      if (report.type === "open-link") this.host.openLink(report.url);
      if (report.type !== "frame-changed") return;
      this.#frame.refresh();
      // Without a screen every page believes that it has the focus.
      if (!this.#target?.isHeadless) this.host.onFocusChanged(this, report.focused && this.isVisible());
    });
  }

  /** The page gets the first say, as it does when it has the focus itself. */
  async #onCloseKeyInFrame(key: CloseKey): Promise<void> {
    const isLeftAlone = await this.bridge.call("pressCloseKey", key);
    if (isLeftAlone && (this.host.platform === "darwin" ? key.metaKey : key.ctrlKey)) this.close();
  }

  /** Chromium asks before closing only a page that the user has touched. */
  #armCloseQuestion(): void {
    const { contextId } = this.bridge;
    this.#target?.page.post("Runtime.evaluate", { expression: "0", contextId, userGesture: true });
  }

  async #afterLoad(): Promise<void> {
    await this.bridge.call("nextFrame");
    if (this.#isDestroyed) return;
    if (!this.#wasReadyToShow) {
      this.#wasReadyToShow = true;
      this.emit("ready-to-show");
      if (this.#target) void reduceTransparency(this.#target);
    }
    const { contextId } = this.bridge;
    const processId = await this.#target?.findProcessId();
    if (contextId === this.bridge.contextId) this.#processId = processId;
  }

  /** The window ends when its page has gone, so that what the page says on leaving still arrives. */
  #closeIfAllowed(closePage: () => void): boolean {
    if (this.#isDestroyed || this.#loading.mayClose) return true;
    if (!isAllowed((event) => this.emit("close", event))) return false;
    this.#loading.mayClose = true;
    closePage();
    setTimeout(() => this.destroy(), this.bridge.contextId === undefined ? 0 : UNLOAD_TIMEOUT_MS).unref();
    return true;
  }

  #closeTarget(): void {
    this.#loading.mayClose = true;
    if (this.#target) closeTarget(this.#target.browser, this.#target.page, this.#target.id);
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#stopHangWatch();
    this.bridge.lose();
    this.emit("closed");
  }

  #stopHangWatch(): void {
    this.#hangWatch?.stop();
    this.#hangWatch = undefined;
  }

  #refuseWhenDestroyed(): void {
    if (this.#isDestroyed) throw destroyedWindowError();
  }
}
