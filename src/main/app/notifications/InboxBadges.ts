/*
 * Turns an unread count into badges: a number and a tray title on macOS, a drawn tray image and a
 * taskbar overlay on Windows. Every call sets them anew from its arguments and no count is kept,
 * so clearing is the same as showing zero. Tray and main window are looked up on each call, and
 * either may be missing.
 */
import type { Shell } from "@korvane/shell";
import { mainNotificationTexts } from "#shared/i18n/mainTexts.ts";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { DEFAULT_LANGUAGE, type UiLanguage } from "#shared/uiLanguage.ts";
import type { TrayManager } from "../windows/TrayManager.ts";
import type { WindowManager } from "../windows/WindowManager.ts";
import { formatBadgeCount } from "./notificationLabels.ts";
import { renderWindowsBadge, type WindowsBadge } from "./renderWindowsBadge.ts";

export interface InboxBadgeParts {
  shell: Shell;
  windowManager: WindowManager;
  trayManager: TrayManager;
  log: Logger;
}

/** The unread count on the dock and in the menu bar of macOS, and on the tray icon and taskbar button of Windows. */
export class InboxBadges {
  constructor(private readonly parts: InboxBadgeParts) {}

  show(unreadCount: number, language: UiLanguage): void {
    const { shell, trayManager, windowManager } = this.parts;
    const { macOnly, windowsOnly } = shell;
    const count = formatBadgeCount(unreadCount);
    const tray = trayManager.getTray();

    // The dock gets the plain number and the tray title the formatted one: 150 becomes "99+", and
    // 0 an empty title.
    macOnly?.setBadge(unreadCount);
    if (tray) macOnly?.setTrayTitle(tray, count);
    if (!windowsOnly) return;

    // Stays undefined for a count of zero and after a failed rendering; both fall back to the
    // plain icon and no overlay.
    const badge = count ? this.render(count) : undefined;
    const description = fillPlaceholders(mainNotificationTexts[language].windowsBadgeDescription, { count });
    const window = windowManager.getMain();
    tray?.setImage(badge?.tray ?? trayManager.icon);
    if (window) windowsOnly.setOverlayIcon(window, badge?.overlay ?? null, badge ? description : "");
  }

  clear(): void {
    this.show(0, DEFAULT_LANGUAGE);
  }

  private render(count: string): WindowsBadge | undefined {
    const { shell, trayManager, log } = this.parts;
    try {
      return renderWindowsBadge(shell.images, trayManager.icon, count);
    } catch (error) {
      log.warn("[inbox-notifications] Windows badge rendering failed", error);
      return undefined;
    }
  }
}
