/*
 * Builds the navigation column: window controls and mode switch on top, pages or menus in the
 * middle, the account at the bottom, and the board tree column beside it all. Whether it is
 * collapsed comes from the frame as `mode`, while the choice between pages and menus is kept in
 * the layout store, so either can change without the other.
 */
import { cn } from "../../ui-kit/cn.ts";
import { SidebarAccountArea } from "../account/SidebarAccountArea.tsx";
import { BusinessSidebar } from "../business/BusinessSidebar.tsx";
import { FavoritesSection, RailFavoritesButton } from "../favorites/FavoritesSection.tsx";
import { MacNavigationTitleBar } from "../frame/chrome/MacNavigationTitleBar.tsx";
import { NavigationToggle } from "../frame/chrome/NavigationToggle.tsx";
import type { NavigationSidebarProps } from "../frame/regionSlots.ts";
import { useWorkbenchLayoutActions, useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { workbenchLayoutMetrics as metrics } from "../layout/workbenchLayoutMetrics.ts";
import { AiSidebar } from "./AiSidebar.tsx";
import { BoardTreeColumn } from "./BoardTreeColumn.tsx";
import { RailModeToggle } from "./RailModeToggle.tsx";

/** Only the pages or menus scroll: however many there are, the switch and the account stay in the window. */
export function NavigationSidebar({ isMac, isMacFullScreen, showCollapsedToggle, ...toggle }: NavigationSidebarProps) {
  // Selects the mode alone, so other changes to the layout do not render the sidebar again through
  // this line.
  const railMode = useWorkbenchLayoutBoundStore(({ layoutState }) => layoutState.railMode);
  const { setRailMode } = useWorkbenchLayoutActions();
  // `toggle` keeps `mode` and `onToggleMode` together, because the title bar and the toggle button
  // both take them.
  const collapsed = toggle.mode === "collapsed";
  const width = collapsed ? metrics.navigationCollapsedWidth : metrics.navigationExpandedWidth;

  // The middle part takes the height that is left and scrolls. Expanded, the favorites are inside
  // it and scroll along; collapsed, they are a button below it that stays in place. The toggle
  // above the mode switch needs three things: a collapsed column, `showCollapsedToggle` and a
  // handler.
  return (
    <div className="flex h-full">
      <div data-slot="navigation-rail" className="flex shrink-0 flex-col" style={{ width }}>
        {isMac && <MacNavigationTitleBar isMacFullScreen={isMacFullScreen} {...toggle} />}
        <div className="flex shrink-0 flex-col gap-1 pt-[3px] pb-1">
          {collapsed && showCollapsedToggle && toggle.onToggleMode && (
            <div className="grid size-9 place-items-center self-center">
              <NavigationToggle {...toggle} />
            </div>
          )}
          <RailModeToggle collapsed={collapsed} value={railMode} onChange={setRailMode} />
        </div>
        <div
          className={cn(
            "flex min-h-0 flex-1 flex-col overflow-y-auto overflow-x-hidden",
            collapsed ? "items-center gap-1 py-1 [scrollbar-width:none]" : "gap-0.5 px-2 pt-1.5",
          )}
        >
          {railMode === "business" ? (
            <BusinessSidebar collapsed={collapsed} isMac={isMac} />
          ) : (
            <AiSidebar collapsed={collapsed} />
          )}
          {!collapsed && <FavoritesSection />}
        </div>
        {collapsed && (
          <div className="flex flex-col items-center gap-1 py-1">
            <RailFavoritesButton />
            <hr className="w-6" />
          </div>
        )}
        <SidebarAccountArea collapsed={collapsed} />
      </div>
      <BoardTreeColumn />
    </div>
  );
}
