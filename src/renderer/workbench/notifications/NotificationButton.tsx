/*
 * Draws the bell and the popover it opens, with the open flag and the unread count read from the
 * notification center store instead of local state. Opening and closing pass through one handler
 * that writes the flag, and the store's new value then opens or closes the popover.
 */
import { BellIcon } from "@phosphor-icons/react/Bell";
import { useEffect } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { cn } from "../../ui-kit/cn.ts";
import { byKeyboard } from "../../ui-kit/cursorInText.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui-kit/overlays/Popover.tsx";
import { CountBadge } from "../navigation/CountBadge.tsx";
import { RailCaption } from "../navigation/RailCaption.tsx";
import { RAIL_BUTTON } from "../navigation/railLook.ts";
import { NotificationPanel } from "./NotificationPanel.tsx";
import { setPanelOpen, useNotificationCenterStore } from "./useNotificationCenterStore.ts";

/** The bell with the number of unread notifications, and their panel. */
export function NotificationButton({ collapsed }: { collapsed: boolean }) {
  const { t } = useTranslation("common");
  const open = useNotificationCenterStore((center) => center.panelOpen);
  const unreadCount = useNotificationCenterStore((center) => center.unreadCount);
  // The flag outlasts the component. Without this cleanup the panel would still count as open
  // after the bell has gone, and the next bell would appear with its panel open.
  useEffect(() => () => setPanelOpen(false), []);

  function onOpenChange(next: boolean): void {
    setPanelOpen(next);
    // Closing comes through here too, so without the check each look at the panel would be
    // reported twice.
    if (next) trackTelemetryEvent("notification_open", {});
  }

  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <RailCaption content={collapsed && !open && t("notifications")}>
        <PopoverTrigger data-slot="notification-button" className={cn(RAIL_BUTTON, !collapsed && "size-9")}>
          <BellIcon size={18} />
          <span className="sr-only">{t("openNotifications")}</span>
          <CountBadge count={unreadCount} onIcon className={cn(!collapsed && "top-0.5 left-5")} />
        </PopoverTrigger>
      </RailCaption>
      <PopoverContent
        side={collapsed ? "right" : "top"}
        align={collapsed ? "end" : "center"}
        sideOffset={8}
        className="max-h-(--available-height) w-110 gap-0 overflow-clip p-0"
        initialFocus={byKeyboard}
      >
        <NotificationPanel />
      </PopoverContent>
    </Popover>
  );
}
