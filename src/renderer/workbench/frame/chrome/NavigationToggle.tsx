/*
 * Draws the button that switches the navigation between expanded and collapsed; its label names
 * what a click will do, not the present mode.
 */
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import type { NavigationMode } from "../../layout/WorkbenchLayoutState.ts";

export interface NavigationToggleProps {
  mode: NavigationMode;
  /** Absent where the window has no room for another mode. */
  onToggleMode?(): void;
}

export function NavigationToggle({ mode, onToggleMode }: NavigationToggleProps) {
  const { t } = useTranslation("common");
  // Comes after the hook, which must run on each render even when there is no button to show.
  if (!onToggleMode) return null;
  return (
    <IconButton
      label={t(mode === "expanded" ? "collapseNavigation" : "expandNavigation")}
      tooltipPlacement="right"
      className="[app-region:no-drag]"
      onClick={onToggleMode}
    >
      <SidebarSimpleIcon size={18} />
    </IconButton>
  );
}
