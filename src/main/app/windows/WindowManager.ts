import type { AppWindow, Shell } from "@korvane/shell";

export type CloseAnswer = "hide" | "quit" | "keep-open";

export interface WindowManagerHooks {
  /** Whether a hidden window could be brought back. */
  canHideToTray(): Promise<boolean>;
  onTrayUnavailable(): Promise<void>;
  /** Asked on Windows only. `isStillWanted` turns false when the answer can no longer be acted on. */
  onWindowsClose(isStillWanted: () => boolean): Promise<CloseAnswer>;
  onCreated(window: AppWindow): void;
}

const TITLE_BAR_OVERLAY_HEIGHT = 36;
const PAGE = "index.html";

/** The main window, which closes only when the application quits, and the traffic monitor of development builds. */
export class WindowManager {
  private main: AppWindow | null = null;
  private trafficMonitor: AppWindow | null = null;
  private closeAllowed = false;
  private closeHintPending = false;

  constructor(
    private readonly shell: Shell,
    /** The path of the pages' bridge script. */
    private readonly bridge: string,
    private readonly hooks: WindowManagerHooks,
  ) {
    shell.macOnly?.updater.on("before-quit-for-update", () => this.allowCloseForQuit());
  }

  getMain(): AppWindow | null {
    return unlessDestroyed(this.main);
  }

  /** The main window, in front; a new one when there is none. */
  ensureMain(): AppWindow {
    const main = this.getMain();
    return main ? this.bringToFront(main) : this.createMain();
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

  private createMain(): AppWindow {
    const { windows, macOnly } = this.shell;
    const window = windows.create({
      page: PAGE,
      bridge: this.bridge,
      width: 960,
      height: 700,
      minWidth: 800,
      minHeight: 600,
      show: false,
      overlay: macOnly ? undefined : { color: "#00000000", symbolColor: "#999", height: TITLE_BAR_OVERLAY_HEIGHT },
    });
    this.main = window;
    window.on("ready-to-show", () => {
      window.maximize();
      window.show();
    });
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

    this.hooks.onCreated(window);
    return window;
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
