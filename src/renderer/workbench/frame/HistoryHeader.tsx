/*
 * Draws the bar with the button that shows or hides the session list; whether it is visible is the
 * parent's to keep.
 */
import { ListIcon } from "@phosphor-icons/react/List";
import { memo } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { isMac } from "./chrome/windowState.ts";

export const HistoryHeader = memo(function HistoryHeader({
  visible,
  onToggle,
}: {
  visible: boolean;
  /**
   * Should be the same function between drawings, or memo spares nothing.
   */
  onToggle(): void;
}) {
  const { t } = useTranslation("common");
  // On macOS the bar drags the window, so the button is excluded from that to stay clickable.
  return (
    <div
      className={cn("flex h-[42px] shrink-0 items-center justify-end border-b px-2", isMac() && "window-drag-region")}
    >
      <IconButton
        label={t(visible ? "hideAssistantHistory" : "showAssistantHistory")}
        className="[app-region:no-drag]"
        onClick={onToggle}
      >
        <ListIcon size={18} />
      </IconButton>
    </div>
  );
});
