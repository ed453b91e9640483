import { cn } from "../../../ui-kit/cn.ts";
import { NavigationToggle, type NavigationToggleProps } from "./NavigationToggle.tsx";
import { WindowControls } from "./WindowControls.tsx";

/** On macOS, the top of the navigation. In full screen the system shows its own window buttons. */
export function MacNavigationTitleBar({
  isMacFullScreen,
  ...toggle
}: NavigationToggleProps & { isMacFullScreen: boolean }) {
  const isExpanded = toggle.mode === "expanded";
  return (
    <div className="window-drag-region flex h-9 shrink-0 items-center">
      <div className={cn("flex w-15 justify-center", isExpanded && !isMacFullScreen && "mx-2")}>
        {isMacFullScreen ? <NavigationToggle {...toggle} /> : <WindowControls />}
      </div>
      {isExpanded && !isMacFullScreen && <NavigationToggle {...toggle} />}
    </div>
  );
}
