/*
 * Connects the notification service to the tray, the badges, the Windows hover list and the main
 * window. Each summary goes to the tray first and then to the badges; a click comes back through
 * the service as a signal to the main window. Whether there is a hover list is settled once, at
 * creation, and decides what tool tip and menu the tray gets.
 */
import type { MenuItem } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { mainNotificationTexts } from "#shared/i18n/mainTexts.ts";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { sendToWindow } from "../pageEvents.ts";
import { loadInboxSummaryIcon } from "../windows/trayIcons.ts";
import type { InboxNotificationPreference } from "./createInboxNotificationPreference.ts";
import { type InboxBadgeParts, InboxBadges } from "./InboxBadges.ts";
import { InboxNotificationService, type InboxSummary } from "./InboxNotificationService.ts";
import { formatBadgeCount } from "./notificationLabels.ts";
import { TrayHoverList } from "./tray-hover/TrayHoverList.ts";

export interface DesktopInboxParts extends InboxBadgeParts {
  preference: InboxNotificationPreference;
  trayHoverBridge: string;
}

/** The notification service with this desktop's tray, badges and main window behind it. Works without a tray too. */
export function createDesktopInboxNotifications(parts: DesktopInboxParts) {
  const { shell, windowManager, trayManager, preference, log } = parts;
  const tray = trayManager.getTray();
  const badges = new InboxBadges(parts);
  const icon = shell.macOnly ? loadInboxSummaryIcon(shell) : undefined;
  const hoverList =
    shell.windowsOnly && tray ? new TrayHoverList({ shell, tray, bridge: parts.trayHoverBridge, log }) : undefined;
  if (hoverList) trayManager.setBeforeContextMenu(() => hoverList.hideForContextMenu());

  function showInTray({ language, unreadCount, entries }: InboxSummary): void {
    const { emptyTrayLabel, trayToolTipOne, trayToolTipOther } = mainNotificationTexts[language];
    const appItems = trayManager.appMenuItems(language);
    if (hoverList) {
      // The list takes the place of the tool tip, and of the messages in the menu.
      hoverList.update({ entries, emptyLabel: emptyTrayLabel });
      trayManager.show({ toolTip: "", menu: appItems });
      return;
    }
    // The formatter returns an empty string for zero, but the tool tip needs a digit. For 150 the
    // count reads "99+".
    const count = formatBadgeCount(unreadCount) || "0";
    const messageItems: MenuItem[] = entries.map(({ label, open }) => ({ label, icon, click: open }));
    if (entries.length === 0) messageItems.push({ label: emptyTrayLabel, enabled: false });
    trayManager.show({
      toolTip: fillPlaceholders(unreadCount === 1 ? trayToolTipOne : trayToolTipOther, { count }),
      menu: [...messageItems, "separator", ...appItems],
    });
  }

  const service = new InboxNotificationService({
    notifications: shell.notifications,
    preference,
    log,
    showSummary(summary) {
      showInTray(summary);
      badges.show(summary.unreadCount, summary.language);
    },
    hideHoverList: () => hoverList?.hide(),
    // Uses ensureMain, so a click also works after the window was closed. The signal carries no
    // target; that is fetched with peekOpenTarget.
    onOpenTargetAvailable: () =>
      sendToWindow(windowManager.ensureMain(), IpcChannels.SYSTEM_INBOX_NOTIFICATIONS_OPEN_TARGET_AVAILABLE, undefined),
  });

  // The service sends no empty summary when disposed, so the badges are cleared separately. Menu
  // entries that are still visible do nothing from then on, because their context is gone.
  function dispose(): void {
    service.dispose();
    hoverList?.dispose();
    badges.clear();
  }
  return { service, dispose };
}
