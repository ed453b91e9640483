import type { AppWindow, Shell } from "@korvane/shell";
import { PhaseGate } from "../bootstrap/PhaseGate.ts";
import { WindowRevival } from "./WindowRevival.ts";

export type CloseAnswer = "hide" | "quit" | "keep-open";

export interface WindowManagerHooks {
  /** Whether a hidden window could be brought back. */
  canHideToTray(): Promise<boolean>;
  onTrayUnavailable(): Promise<void>;
  /** Asked on Windows only. `isStillWanted` turns false when the answer can no longer be acted on. */
  onWindowsClose(isStillWanted: () => boolean): Promise<CloseAnswer>;
  onCreated(window: AppWindow): void;
  /** Resolves with whether to try once more. */
  onKeepsCrashing(): Promise<boolean>;
}

const TITLE_BAR_OVERLAY_HEIGHT = 36;
const PAGE = "index.html";

/** The main window, which closes only when the application quits, and the traffic monitor of development builds. */
export class WindowManager {
  private main: AppWindow | null = null;
  private trafficMonitor: AppWindow | null = null;
  private closeAllowed = false;
  private closeHintPending = false;
  private hasLoaded = false;
  /** The user has closed the main window into the tray. */
  private isPutAway = false;
  private readonly firstLoad = new PhaseGate<void>();
  private readonly revival: WindowRevival;

  constructor(
    private readonly shell: Shell,
    /** The path of the pages' bridge script. */
    private readonly bridge: string,
    private readonly hooks: WindowManagerHooks,
  ) {
    shell.macOnly?.updater.on("before-quit-for-update", () => this.allowCloseForQuit());
    this.revival = new WindowRevival({
      isQuitting: () => this.closeAllowed,
      revive: () => this.reviveMain(),
      askToTryAgain: () => hooks.onKeepsCrashing(),
      giveUp: () => shell.app.quit(),
    });
    shell.app.on("page-gone", (window) => {
      if (window === this.main) void this.revival.onLost();
    });
  }

  /** Rejects, with the reason, when the first main window never gets as far as its page. */
  whenFirstLoaded(): Promise<void> {
    return this.firstLoad.wait();
  }

  getMain(): AppWindow | null {
    return unlessDestroyed(this.main);
  }

  /** The main window, in front and with a living page; a new one when there is none. */
  ensureMain(): AppWindow {
    if (this.getMain()) return this.bringToFront(this.reviveMain());
    this.isPutAway = false;
    return this.createMain();
  }

  allowCloseForQuit(): void {
    this.closeAllowed = true;
  }

  getTrafficMonitor(): AppWindow | null {
    return unlessDestroyed(this.trafficMonitor);
  }

  openTrafficMonitor(): AppWindow | null {
    if (this.shell.app.isPackaged) return null;
    const open = this.getTrafficMonitor();
    if (open) return this.bringToFront(open);
    this.trafficMonitor = this.shell.windows.create({
      page: PAGE,
      query: { browserTrafficMonitor: "1" },
      bridge: this.bridge,
      title: "Browser Debug Panel",
      width: 1180,
      height: 760,
      minWidth: 900,
      minHeight: 600,
    });
    return this.trafficMonitor;
  }

  private reviveMain(): AppWindow {
    const main = this.getMain() ?? this.createMain();
    if (main.isCrashed()) main.reload();
    return main;
  }

  private createMain(): AppWindow {
    const { windows, macOnly } = this.shell;
    const window = windows.create({
      page: PAGE,
      bridge: this.bridge,
      width: 960,
      height: 700,
      minWidth: 800,
      minHeight: 600,
      show: !this.isPutAway,
      overlay: macOnly ? undefined : { color: "#00000000", symbolColor: "#999", height: TITLE_BAR_OVERLAY_HEIGHT },
    });
    this.main = window;
    // Its first picture is in the page itself, so it needn't wait for the scripts.
    window.maximize();
    window.on("session-end", () => this.allowCloseForQuit());
    window.on("close", (event) => {
      if (this.closeAllowed) return;
      event.preventDefault();
      void this.answerClose(window);
    });

    // Outside full screen the page draws the three buttons itself.
    macOnly?.showWindowButtons(window, false);
    window.on("enter-full-screen", () => macOnly?.showWindowButtons(window, true));
    window.on("leave-full-screen", () => macOnly?.showWindowButtons(window, false));

    this.watchLoading(window);
    this.hooks.onCreated(window);
    return window;
  }

  private watchLoading(window: AppWindow): void {
    window.on("hide", () => {
      this.isPutAway = true;
    });
    window.on("show", () => {
      this.isPutAway = false;
    });
    window.on("finished-loading", () => {
      this.hasLoaded = true;
      this.firstLoad.open();
    });
    window.on("failed-loading", (error) => this.firstLoad.fail(new Error(`The window could not be opened. ${error}`)));
    // Outside a quit, this is the end of the browser that draws it. A window that was put away comes back unseen: its
    // page tells of what the scheduled tasks have done.
    window.on("closed", () => {
      if (this.hasLoaded) void this.revival.onLost();
      else this.firstLoad.fail(new Error("The window closed before its page had loaded."));
    });
  }

  private bringToFront(window: AppWindow): AppWindow {
    if (window.isMinimized()) window.restore();
    if (!window.isVisible()) window.show();
    if (this.shell.windowsOnly) {
      // Windows lets a background application's window come forward only this way.
      window.setAlwaysOnTop(true);
      window.moveTop();
      window.focus();
      window.setAlwaysOnTop(false);
    } else {
      window.focus();
    }
    return window;
  }

  private async answerClose(window: AppWindow): Promise<void> {
    if (this.closeHintPending) return;
    this.closeHintPending = true;
    const isStillWanted = () => !this.closeAllowed && !window.isDestroyed();
    try {
      const answer = this.shell.windowsOnly ? await this.hooks.onWindowsClose(isStillWanted) : "hide";
      if (answer === "hide") await this.hideOrExplain(window, isStillWanted);
      if (answer === "quit" && isStillWanted()) this.shell.app.quit();
    } finally {
      this.closeHintPending = false;
    }
  }

  private async hideOrExplain(window: AppWindow, isStillWanted: () => boolean): Promise<void> {
    const canHide = await this.hooks.canHideToTray();
    if (!isStillWanted()) return;
    if (canHide) window.hide();
    else await this.hooks.onTrayUnavailable();
  }
}

function unlessDestroyed(window: AppWindow | null): AppWindow | null {
  return window?.isDestroyed() ? null : window;
}
