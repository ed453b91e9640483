/*
 * Passes the toggle's props to the registered sidebar and adds the window's state. On macOS either
 * isMacFullScreen or showCollapsedToggle is true; elsewhere neither is.
 */
import type { NavigationToggleProps } from "./chrome/NavigationToggle.tsx";
import { isMac, useIsFullScreen } from "./chrome/windowState.ts";
import { useRegionSlots } from "./regionSlots.ts";

export function NavigationRegion(toggle: NavigationToggleProps) {
  const NavigationSidebar = useRegionSlots((slots) => slots.NavigationSidebar);
  const isFullScreen = useIsFullScreen();
  return (
    <NavigationSidebar
      {...toggle}
      isMac={isMac()}
      isMacFullScreen={isMac() && isFullScreen}
      showCollapsedToggle={isMac() && !isFullScreen}
    />
  );
}
