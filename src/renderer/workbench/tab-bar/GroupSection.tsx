/*
 * Renders one group of the strip: its tag, followed by its tabs, which slide shut when the tag is
 * clicked. Whether the group is collapsed is kept in the tabs store, while the ids and widths come
 * from the strip's layout. A local snapshot bridges the time between the layout dropping the tabs
 * and the end of the slide. The section is itself a drag item among the groups, and its tabs have
 * a drag zone of their own.
 */
import { Fragment, useEffect, useState } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { DragZone } from "./drag/DragZone.tsx";
import { useStripItem } from "./drag/useStripItem.ts";
import { TAB_STRIP_SIZES } from "./fit/measureTabStripFit.ts";
import { GroupTag } from "./GroupTag.tsx";
import { StripDivider } from "./StripDivider.tsx";
import { WorkspaceTabButton } from "./WorkspaceTabButton.tsx";

interface GroupSectionProps {
  groupKey: string;
  tabIds: string[];
  tagWidth: number;
  tabWidth: number;
  /** The tab that the Tab key stops at in place of the active one. */
  standInId: string | undefined;
}

/**
 * Drives both the CSS transition and the timer that drops the snapshot. With two different values
 * the tabs would vanish before the slide ends or linger after it.
 */
const COLLAPSE_MS = 180;

export function GroupSection({ groupKey, tabIds, tagWidth, tabWidth, standInId }: GroupSectionProps) {
  // The comparison with true makes a group that is gone from the store count as open.
  const isCollapsed = useWorkspaceTabsStore((tabs) => tabs.groupsByKey[groupKey]?.manualCollapsed === true);
  const { ref, listeners, style, isDragging, isAnyDragging } = useStripItem({
    kind: "group",
    id: groupKey,
    zone: "group-order",
  });
  // The layout drops a collapsed group's tabs at once. They are kept here while they slide shut.
  const [closing, setClosing] = useState<{ tabIds: string[]; tabWidth: number }>();
  // A new snapshot starts a new timer, and the cleanup stops the old one, also on unmounting.
  // Without a snapshot `timer` is undefined, which `clearTimeout` ignores.
  useEffect(() => {
    const timer = closing && setTimeout(() => setClosing(undefined), COLLAPSE_MS);
    return () => clearTimeout(timer);
  }, [closing]);
  // The snapshot counts only while the group is collapsed. If it is opened again within the 180
  // ms, the live ids and width win at once, though the timer is still running.
  const shown = (isCollapsed && closing) || { tabIds, tabWidth };

  function toggle() {
    // Taken only on the way shut, from the props of the render that was clicked, which still hold
    // the open group's tabs.
    if (!isCollapsed) setClosing({ tabIds, tabWidth });
    workspaceTabs().toggleGroupCollapsed(groupKey);
  }

  // `inert` keeps tabs that are still sliding shut away from clicks and focus. A dragged group
  // shrinks to its tag through the same zero width. The open width is auto, and CSS animates
  // between that and zero only where `interpolate-size` allows it.
  return (
    <div ref={ref} data-dragging={isDragging || undefined} className="flex shrink-0 items-end" style={style}>
      <GroupTag groupKey={groupKey} width={tagWidth} isQuiet={isAnyDragging} onClick={toggle} {...listeners} />
      <div
        inert={isCollapsed}
        className={cn(
          "flex items-end transition-[width,opacity] ease-out [interpolate-size:allow-keywords] motion-reduce:transition-none",
          // A tab that is dragged may pass the edges of its group.
          "overflow-x-clip has-data-dragging:overflow-x-visible",
          (isCollapsed || isDragging) && "w-0 opacity-0",
        )}
        style={{ transitionDuration: `${COLLAPSE_MS}ms` }}
      >
        <DragZone kind="tab" ids={shown.tabIds}>
          {shown.tabIds.map((id, index) => (
            <Fragment key={id}>
              {index === 0 ? (
                <StripDivider width={TAB_STRIP_SIZES.tagTabGap} className="invisible" />
              ) : (
                <StripDivider
                  width={TAB_STRIP_SIZES.tabDividerGap}
                  className="opacity-70 has-[+[aria-selected=true]]:invisible [[aria-selected=true]+&]:invisible"
                />
              )}
              <WorkspaceTabButton
                tabId={id}
                zone={`group:${groupKey}`}
                width={shown.tabWidth}
                isTabStop={id === standInId}
              />
            </Fragment>
          ))}
        </DragZone>
      </div>
    </div>
  );
}
