import type { MenuItem, Shell, ShellImage, Tray } from "@korvane/shell";
import { mainNotificationTexts } from "#shared/i18n/mainTexts.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { DEFAULT_LANGUAGE, type UiLanguage } from "#shared/uiLanguage.ts";
import { loadTrayIcon } from "./trayIcons.ts";
import type { WindowManager } from "./WindowManager.ts";

/** The tray icon: the way back to a window that was closed. Many desktops have no tray, and any may lose it. */
export class TrayManager {
  readonly icon: ShellImage;
  private tray: Tray | null = null;
  private creation: Promise<void> | undefined;
  private isDestroyed = false;
  private contextMenu: MenuItem[] = [];
  private beforeContextMenu: (() => void) | undefined;

  constructor(
    private readonly shell: Shell,
    private readonly windowManager: Pick<WindowManager, "ensureMain" | "allowCloseForQuit">,
    private readonly log: Logger,
  ) {
    this.icon = loadTrayIcon(shell);
  }

  /** Tries once. Settles when it is known whether there is a tray, which can take a second; never rejects. */
  create(): Promise<void> {
    this.creation ??= this.dock().catch((error) =>
      this.log.error("[tray] failed to initialize; keeping the main window visible", error),
    );
    return this.creation;
  }

  getTray(): Tray | null {
    return this.tray?.isDestroyed() ? null : this.tray;
  }

  isAvailable(): boolean {
    return this.getTray() !== null;
  }

  /** The items that end every menu of the tray. */
  appMenuItems(language: UiLanguage): MenuItem[] {
    const { openAppLabel, quitAppLabel } = mainNotificationTexts[language];
    return [
      { label: openAppLabel, click: () => this.windowManager.ensureMain() },
      "separator",
      { label: quitAppLabel, click: () => this.quit() },
    ];
  }

  show({ toolTip, menu }: { toolTip: string; menu: MenuItem[] }): void {
    const tray = this.getTray();
    tray?.setToolTip(toolTip);
    if (this.shell.windowsOnly) this.contextMenu = menu;
    else tray?.setMenu(menu);
  }

  /** The hook runs before the menu pops up on Windows. */
  setBeforeContextMenu(hook: () => void): void {
    this.beforeContextMenu = hook;
  }

  destroy(): void {
    this.isDestroyed = true;
    this.tray?.destroy();
  }

  private async dock(): Promise<void> {
    if (this.icon.isEmpty()) throw new Error("Tray icon is empty");
    const tray = await this.shell.trays.create(this.icon);
    if (!tray) return this.log.info("[tray] this desktop has no tray; keeping the main window visible");
    if (this.isDestroyed) return tray.destroy();

    this.tray = tray;
    this.show({ toolTip: "Korvane", menu: this.appMenuItems(DEFAULT_LANGUAGE) });
    if (!this.shell.windowsOnly) return;
    tray.on("click", () => this.windowManager.ensureMain());
    tray.on("right-click", () => {
      this.beforeContextMenu?.();
      tray.popUpMenu(this.contextMenu);
    });
  }

  private quit(): void {
    this.windowManager.allowCloseForQuit();
    this.shell.app.quit();
  }
}
