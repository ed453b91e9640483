/*
 * Draws a group's tag as a button, with a tooltip that lists the titles of the group's tabs. The
 * group, its colour and whether it holds the active tab are worked out from the tabs store by the
 * group's key. The click handler and the drag listeners arrive from `GroupSection` as ordinary
 * button properties. A right click opens the group's context menu through the store.
 */
import type { ComponentProps } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { POPUP_CARD } from "../../ui-kit/overlays/popupCard.ts";
import { Tooltip } from "../../ui-kit/overlays/Tooltip.tsx";
import { activeTabOf, type WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { groupTagId } from "../tabs/tabElementIds.ts";
import { useTabTitle } from "../tabs/useTabTitle.ts";
import { useWorkspaceTabs, useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { groupTagColor } from "./groupTagColor.ts";
import { groupTagLabel } from "./groupTagLabel.ts";

interface GroupTagProps extends ComponentProps<"button"> {
  groupKey: string;
  width: number;
  /** Shows no tooltip. */
  isQuiet: boolean;
}

/**
 * The remaining properties are spread last on the button and replace its own. A `style` among them
 * would drop the width, so the width has its own property.
 */
export function GroupTag({ groupKey, width, isQuiet, ...props }: GroupTagProps) {
  // The hooks all stand before the early return, since React needs the same ones in each render,
  // even after the group has gone.
  const group = useWorkspaceTabsStore((tabs) => tabs.groupsByKey[groupKey]);
  const groupOrder = useWorkspaceTabsStore((tabs) => tabs.groupOrder);
  const isCurrent = useWorkspaceTabsStore((tabs) => activeTabOf(tabs)?.groupKey === groupKey);
  // Read so that the tooltip gives way to this group's context menu and does not lie over it.
  const hasMenuOpen = useWorkspaceTabsStore((tabs) => tabs.contextMenuGroupKey === groupKey);
  // During a drag the strip may still show a group that has been closed.
  if (!group) return null;
  return (
    <Tooltip
      id={groupTagId(groupKey)}
      content={!isQuiet && !hasMenuOpen && <TitleList groupKey={groupKey} />}
      placement="bottom"
      align="start"
      delay={500}
      popupClassName={cn(POPUP_CARD, "max-h-60 max-w-72 overflow-y-auto px-3 py-2 text-xs")}
    >
      <button
        type="button"
        aria-current={isCurrent ? "page" : undefined}
        aria-pressed={group.manualCollapsed}
        className={cn(
          "focus-ring mb-[5px] h-7 shrink-0 touch-none truncate rounded-sm border px-2",
          groupTagColor(groupKey, groupOrder),
          isCurrent ? "border-current/35" : "border-transparent",
        )}
        style={{ width }}
        onContextMenu={(event) => {
          // Keeps the browser's own context menu from appearing as well.
          event.preventDefault();
          workspaceTabs().openGroupContextMenu(groupKey);
        }}
        {...props}
      >
        {groupTagLabel(group)}
      </button>
    </Tooltip>
  );
}

function TitleList({ groupKey }: { groupKey: string }) {
  // Pinned tabs may carry a group key too, but they stand in the pinned zone at the front and not
  // behind this tag.
  const tabs = useWorkspaceTabs().filter((tab) => tab.groupKey === groupKey && !tab.pinned);
  return (
    <ul className="list-inside list-disc space-y-1 marker:text-gray-500">
      {tabs.map((tab) => (
        <Title key={tab.id} tab={tab} />
      ))}
    </ul>
  );
}

/**
 * A component for each tab, because `useTabTitle` is a hook and may not be called in a loop whose
 * length changes.
 */
function Title({ tab }: { tab: WorkspaceTab }) {
  return <li className="truncate">{useTabTitle(tab)}</li>;
}
