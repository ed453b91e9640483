/*
 * Draws one tab of the strip and turns pointer input into calls on the tabs store. The outer
 * component looks the tab up by its id; the inner one, which needs it to exist, reads whether it
 * is active or has its menu open. A click activates the tab, the middle button closes it, and a
 * right click hands its id to the store, where the menu component picks it up. Dragging comes in
 * through `useStripItem`, whose ref, listeners and style all go on the same button.
 */
import { memo } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { Tooltip } from "../../ui-kit/overlays/Tooltip.tsx";
import { TabIcon } from "../registry/TabIcon.tsx";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { tabButtonId, tabPanelId } from "../tabs/tabElementIds.ts";
import { useTabTitle } from "../tabs/useTabTitle.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { CloseMark } from "./CloseMark.tsx";
import { useStripItem } from "./drag/useStripItem.ts";
import { TAB_STRIP_SIZES } from "./fit/measureTabStripFit.ts";

interface WorkspaceTabButtonProps {
  tabId: string;
  /**
   * For a tab, either `pinned` or `group:` followed by the group's key. Any other text fails the
   * check in `DragItem`, and a drag would then be ignored.
   */
  zone: string;
  width: number;
  /** The Tab key stops here although the tab isn't the active one. */
  isTabStop: boolean;
}

/**
 * The `auxclick` event comes for the right button too, so the number has to be compared before a
 * tab is closed.
 */
const MIDDLE_BUTTON = 1;

export const WorkspaceTabButton = memo(function WorkspaceTabButton(props: WorkspaceTabButtonProps) {
  const tab = useWorkspaceTabsStore((tabs) => tabs.tabsById[props.tabId]);
  // During a drag the strip may still show a tab that has been closed.
  return tab && <TabButton {...props} tab={tab} />;
});

function TabButton({ tab, tabId, zone, width, isTabStop }: WorkspaceTabButtonProps & { tab: WorkspaceTab }) {
  const isActive = useWorkspaceTabsStore((tabs) => tabs.activeTabId === tabId);
  const hasMenuOpen = useWorkspaceTabsStore((tabs) => tabs.contextMenuTabId === tabId);
  const title = useTabTitle(tab);
  const { ref, listeners, style, isDragging, isAnyDragging } = useStripItem({ kind: "tab", id: tabId, zone });
  // At 168 px a tab has its full padding and an ellipsis; at 94.4 px the gaps shrink and the title
  // fades out at its right edge.
  const isCompressed = width < TAB_STRIP_SIZES.maxTabWidth;
  const { activateTab, closeTab, openContextMenu } = workspaceTabs();
  const tooltip = (
    <span className="flex items-center gap-1.5">
      <TabIcon tab={tab} />
      {title}
    </span>
  );

  // A pinned tab shows no text, so its title goes into `aria-label`. `width` stands after the drag
  // style so that nothing in there can replace it.
  return (
    <Tooltip id={tabButtonId(tabId)} content={!hasMenuOpen && !isAnyDragging && tooltip} align="start">
      <button
        ref={ref}
        type="button"
        role="tab"
        aria-selected={isActive}
        aria-controls={tabPanelId(tabId)}
        aria-label={tab.pinned ? title : undefined}
        tabIndex={isActive || isTabStop ? 0 : -1}
        data-dragging={isDragging || undefined}
        className={cn(
          "group/tab focus-ring flex h-[38px] shrink-0 touch-none items-center justify-center rounded-t-md border border-b-0 focus-visible:-outline-offset-2!",
          !tab.pinned && (isCompressed ? "gap-1 pr-1 pl-2" : "gap-1.5 pr-1.5 pl-2.5"),
          isActive ? "surface-sheet" : "border-transparent font-normal text-gray-600 hover:text-foreground",
          isDragging && !isActive && "surface-frame border-border",
        )}
        style={{ ...style, width }}
        onClick={() => activateTab(tabId)}
        onAuxClick={({ button }) => button === MIDDLE_BUTTON && closeTab(tabId, "tab_button")}
        onContextMenu={(event) => {
          event.preventDefault();
          openContextMenu(tabId);
        }}
        {...listeners}
      >
        <TabIcon tab={tab} className={isActive ? "text-gray-700" : "text-gray-500"} />
        {!tab.pinned && (
          <>
            {/* In a narrow tab an ellipsis would take the room of two letters. */}
            <span
              className={cn(
                "min-w-0 flex-1 truncate text-left",
                isCompressed && "mask-r-from-[calc(100%-10px)] text-clip",
              )}
            >
              {title}
            </span>
            <CloseMark tabId={tabId} className={cn(!isActive && "hidden group-hover/tab:grid")} />
          </>
        )}
      </button>
    </Tooltip>
  );
}
