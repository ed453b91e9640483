import { memo } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { NavigationToggle, type NavigationToggleProps } from "./NavigationToggle.tsx";

interface WorkbenchWindowChromeProps extends NavigationToggleProps {
  navigationWidth: number;
}

export const WINDOW_CHROME_HEIGHT = 36;
/** Windows lays its three window buttons over the row's right end. On Linux they stay in the system's title bar. */
const WINDOWS_BUTTONS_WIDTH = 138;

/** The title row on Windows and Linux. */
export const WorkbenchWindowChrome = memo(function WorkbenchWindowChrome({
  navigationWidth,
  ...toggle
}: WorkbenchWindowChromeProps) {
  const titlebarSafeAreaRight = window.desktopAPI.platform === "win32" ? WINDOWS_BUTTONS_WIDTH : 0;
  return (
    <header
      className="window-drag-region flex shrink-0 select-none items-center"
      style={{ height: WINDOW_CHROME_HEIGHT }}
    >
      <div
        className={cn("flex px-2", toggle.mode === "collapsed" && "justify-center")}
        style={{ width: navigationWidth }}
      >
        <NavigationToggle {...toggle} />
      </div>
      <div className="flex-1 text-center text-gray-600 text-xs" style={{ paddingRight: titlebarSafeAreaRight }}>
        Korvane
      </div>
    </header>
  );
});
