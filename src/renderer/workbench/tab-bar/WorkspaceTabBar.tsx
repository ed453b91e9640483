/*
 * Draws the row of workspace tabs and handles the keyboard in it. `useTabStripLayout` supplies a
 * layout that divides the tabs into those shown and those left to the menu, and `TabDragArea`
 * decides which layout `StripContent` gets to render. Arrow keys, Home and End move the focus
 * among the shown tabs. When the active tab has been closed, the focus goes to the tab that became
 * active in its place.
 */
import { Fragment, type KeyboardEvent, memo, useEffect, useRef } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { isFieldInUse } from "../../ui-kit/fieldInUse.ts";
import { tabButtonId } from "../tabs/tabElementIds.ts";
import { useActiveTabId, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { GroupContextMenu, TabContextMenu } from "./contextMenus.tsx";
import { cancelDragOnLeaving } from "./drag/cancelDragOnLeaving.ts";
import { idsInZone } from "./drag/DragItem.ts";
import { DragZone } from "./drag/DragZone.tsx";
import { TabDragArea } from "./drag/TabDragArea.tsx";
import { tabIdsOf } from "./fit/computeTabStripLayout.ts";
import type { PaddedStripLayout } from "./fit/layOutTabStrip.ts";
import { TAB_STRIP_SIZES } from "./fit/measureTabStripFit.ts";
import { useTabStripLayout } from "./fit/useTabStripLayout.ts";
import { GroupSection } from "./GroupSection.tsx";
import { MoreTabsMenu } from "./MoreTabsMenu.tsx";
import { StripDivider } from "./StripDivider.tsx";
import { WorkspaceTabButton } from "./WorkspaceTabButton.tsx";

/** Pinned tabs, then each group's tag and tabs, then a menu with whatever has no room. */
export function WorkspaceTabBar() {
  const strip = useRef<HTMLDivElement>(null);
  // There may be no layout yet. The strip's element is rendered all the same, so that the hook has
  // something to work with, and `shownIds` is empty until then.
  const { layout, tagWidthOf } = useTabStripLayout(strip);
  const activeTabId = useActiveTabId();
  useFocusAfterClosing(activeTabId);
  const shownIds = layout ? tabIdsOf(layout.main) : [];
  // Without the active tab in it, the keyboard must still find a way into the strip.
  const standInId = activeTabId !== null && shownIds.includes(activeTabId) ? undefined : shownIds[0];

  // React lets events from portals bubble through the component tree. The `contains` test leaves
  // out presses on elements that lie elsewhere in the document.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears the buttons inside
    <div
      ref={strip}
      data-slot="tab-bar"
      className="relative h-full select-none overflow-x-clip font-medium text-xs has-data-dragging:[app-region:no-drag] [&_button]:[app-region:no-drag]"
      onPointerDown={({ currentTarget, target }) =>
        currentTarget.contains(target as Node) && cancelDragOnLeaving(currentTarget)
      }
      onKeyDown={(event) => moveFocus(event, shownIds)}
    >
      {layout && (
        <TabDragArea strip={strip} layout={layout} tagWidthOf={tagWidthOf}>
          {(shown) => <StripContent layout={shown} tagWidthOf={tagWidthOf} standInId={standInId} />}
        </TabDragArea>
      )}
      <TabContextMenu />
      <GroupContextMenu />
    </div>
  );
}

interface StripContentProps {
  layout: PaddedStripLayout;
  tagWidthOf(groupKey: string): number;
  standInId: string | undefined;
}

/**
 * `memo` compares the three properties by identity, so `tagWidthOf` and the layout must stay the
 * same objects for a render to be skipped.
 */
const StripContent = memo(function StripContent({ layout, tagWidthOf, standInId }: StripContentProps) {
  const { t } = useTranslation("common");
  const { main, more, tabWidth, paddingLeft, paddingRight } = layout;
  const { pinnedIds, groups } = main;
  // Dividers stand only between neighbours: one after the pinned tabs if groups follow, and one
  // before each group but the first. So an empty zone leaves no stray gap.
  return (
    <div className="group/strip flex h-full items-end" style={{ paddingLeft, paddingRight }}>
      {/* A tab list may hold nothing but tabs, and between ours stand tags. So it names them instead. */}
      <div
        role="tablist"
        aria-label={t("workspaceTabs")}
        aria-owns={tabIdsOf(main).map(tabButtonId).join(" ")}
        className="pointer-events-none absolute inset-0"
      />
      <div className="flex shrink-0">
        <DragZone kind="tab" ids={pinnedIds}>
          {pinnedIds.map((id) => (
            <WorkspaceTabButton
              key={id}
              tabId={id}
              zone="pinned"
              width={TAB_STRIP_SIZES.pinnedTabWidth}
              isTabStop={id === standInId}
            />
          ))}
        </DragZone>
      </div>
      {pinnedIds.length > 0 && groups.length > 0 && <StripDivider width={TAB_STRIP_SIZES.pinnedGroupGap} />}
      <DragZone kind="group" ids={idsInZone(main, "group-order")}>
        {groups.map(({ key, tabIds }, index) => (
          <Fragment key={key}>
            {index > 0 && <StripDivider width={TAB_STRIP_SIZES.groupGap} />}
            <GroupSection
              groupKey={key}
              tabIds={tabIds}
              tagWidth={tagWidthOf(key)}
              tabWidth={tabWidth}
              standInId={standInId}
            />
          </Fragment>
        ))}
      </DragZone>
      {tabIdsOf(more).length > 0 && <MoreTabsMenu listing={more} />}
    </div>
  );
});

/**
 * Works on the shown tabs in their order on screen and wraps at both ends. With three tabs,
 * ArrowRight on the last gives (2 + 1) % 3 = 0, the first; ArrowLeft on the first gives -1, which
 * `at` reads as the last.
 */
function moveFocus(event: KeyboardEvent, tabIds: string[]): void {
  const index = tabIds.map(tabButtonId).indexOf((event.target as Element).id);
  const next = { ArrowRight: (index + 1) % tabIds.length, ArrowLeft: index - 1, Home: 0, End: -1 }[event.key];
  // The index is -1 when the key was pressed on something other than a shown tab, such as a
  // group's tag. Leaving before `preventDefault` lets the key keep its usual effect there. It also
  // covers an empty list, where the remainder would be NaN.
  if (index < 0 || next === undefined) return;
  event.preventDefault();
  focusTab(tabIds.at(next));
}

/**
 * Closing the focused tab removes its button, and the browser then drops the focus from the strip.
 * This hook puts it on the new active tab.
 */
function useFocusAfterClosing(activeTabId: string | null): void {
  const lastActiveId = useRef(activeTabId);
  useEffect(() => {
    // The store is asked when the effect runs, after the change. A former tab that is still in it
    // was merely left, not closed, and the focus then stays where it is.
    const wasClosed = lastActiveId.current !== null && !workspaceTabs().tabsById[lastActiveId.current];
    // Must follow the test above, which needs the former id. It is updated on each change, whether
    // or not the focus moves.
    lastActiveId.current = activeTabId;
    // A field that is in use keeps the focus, so closing a tab does not interrupt typing.
    if (wasClosed && !isFieldInUse()) focusTab(activeTabId);
  }, [activeTabId]);
}

/**
 * Does nothing for a missing id, or for a tab that has no button in the document, which can be so
 * when it is listed only in the menu.
 */
function focusTab(tabId: string | null | undefined): void {
  if (tabId) document.getElementById(tabButtonId(tabId))?.focus();
}
