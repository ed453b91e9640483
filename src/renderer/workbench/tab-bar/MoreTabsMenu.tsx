/*
 * Offers the tabs that found no room in the strip as a dropdown, pinned ones first and then each
 * group under a heading that folds. The listing holds only ids; the tabs, their groups and whether
 * the menu is open are read from the store. Choosing an item activates its tab, and the mark at
 * its end closes the tab instead. The strip renders this menu only while the listing has a tab in
 * it.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { useEffect, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Avatar } from "../../ui-kit/display/Avatar.tsx";
import { Dropdown } from "../../ui-kit/overlays/Dropdown.tsx";
import { Tooltip } from "../../ui-kit/overlays/Tooltip.tsx";
import { TabIcon } from "../registry/TabIcon.tsx";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { useTabTitle } from "../tabs/useTabTitle.ts";
import { useActiveTabId, useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { CloseMark } from "./CloseMark.tsx";
import type { TabListing, TabSection } from "./fit/computeTabStripLayout.ts";
import { groupTagColor } from "./groupTagColor.ts";

export function MoreTabsMenu({ listing }: { listing: TabListing }) {
  const { t } = useTranslation("common");
  const isOpen = useWorkspaceTabsStore((tabs) => tabs.overflowOpen);
  // The cleanup below runs on unmounting, but also whenever this function's identity changes. The
  // store has to hand out the same function each time, or the menu would shut while in use.
  const { setOverflowOpen } = workspaceTabs();
  // The menu goes with its last tab, and must not come back open.
  useEffect(() => () => setOverflowOpen(false), [setOverflowOpen]);
  // The tooltip gets `false` as its content while the menu is open, so the two do not compete for
  // the space below the button.
  return (
    <Dropdown
      open={isOpen}
      onOpenChange={setOverflowOpen}
      placement="bottom-end"
      className="mb-[3px] ml-auto flex"
      dropdownClassName="max-h-60 w-60"
      content={
        <>
          <TabItems tabIds={listing.pinnedIds} />
          {listing.groups.map((section) => (
            <GroupItems key={section.key} section={section} />
          ))}
        </>
      }
    >
      <Tooltip content={!isOpen && t("moreTabs")}>
        <Button
          variant="ghost"
          size="icon"
          aria-label={t("moreTabs")}
          className="size-8 text-gray-600 focus-visible:-outline-offset-2!"
        >
          <CaretDownIcon aria-hidden size={14} weight="bold" />
        </Button>
      </Tooltip>
    </Dropdown>
  );
}

/**
 * Clicking the heading folds its tabs without closing the menu, hence `closeOnClick={false}`.
 */
function GroupItems({ section: { key, tabIds } }: { section: TabSection }) {
  const { t } = useTranslation("common");
  const source = useWorkspaceTabsStore((tabs) => tabs.groupsByKey[key]?.source);
  // The same function and the same group order as for the tag in the strip, so both show one
  // colour.
  const color = useWorkspaceTabsStore((tabs) => groupTagColor(key, tabs.groupOrder));
  // Kept in the component and not in the store: a section that is mounted again starts unfolded,
  // and the group's collapsed state in the strip is not touched.
  const [isUnfolded, setUnfolded] = useState(true);
  // Sources of other kinds, and groups that the store no longer has, come out as undefined and
  // take the general name below.
  const business = source?.kind === "business" ? source : undefined;
  const name = business?.fallbackName ?? t("aiMode");
  // Without an icon, a business group shows the first character of its name. Spreading the string
  // splits it by code points, so an emoji at the start is not cut in half as `name[0]` would do.
  // Other groups pass the whole name.
  return (
    <>
      <Dropdown.Item
        closeOnClick={false}
        aria-expanded={isUnfolded}
        className="font-medium text-gray-600 text-xs"
        onClick={() => setUnfolded(!isUnfolded)}
      >
        <Avatar
          aria-hidden
          size="xs"
          src={business?.fallbackIcon}
          fallback={business ? [...name][0] : name}
          className={cn("-mx-[3px] rounded-sm", color)}
        />
        <span className="min-w-0 flex-1 truncate">{name}</span>
        <CaretDownIcon aria-hidden size={12} weight="bold" className={cn("mr-[3px]", !isUnfolded && "-rotate-90")} />
      </Dropdown.Item>
      {isUnfolded && <TabItems tabIds={tabIds} />}
    </>
  );
}

function TabItems({ tabIds }: { tabIds: string[] }) {
  const tabsById = useWorkspaceTabsStore((tabs) => tabs.tabsById);
  // The order is that of the ids. An id whose tab is no longer in the store gives undefined, which
  // React renders as nothing.
  return tabIds.map((id) => tabsById[id] && <TabItem key={id} tab={tabsById[id]} />);
}

/**
 * One component for each tab, since the title comes from a hook.
 */
function TabItem({ tab }: { tab: WorkspaceTab }) {
  const title = useTabTitle(tab);
  const isActive = useActiveTabId() === tab.id;
  // A pinned tab shows a pin in place of its page's icon. The close mark is transparent until the
  // item is hovered but keeps its room, so the title does not shift. It stops the click from
  // reaching the item, so closing a tab does not activate it first.
  return (
    <Dropdown.Item
      title={title}
      aria-current={isActive ? "page" : undefined}
      className={cn("group/item", isActive && "font-medium text-primary")}
      onClick={() => workspaceTabs().activateTab(tab.id)}
    >
      {tab.pinned ? (
        <PushPinIcon aria-hidden size={14} className="shrink-0 text-gray-500" />
      ) : (
        <TabIcon tab={tab} className="text-gray-500" />
      )}
      <span className="min-w-0 flex-1 truncate">{title}</span>
      <CloseMark tabId={tab.id} className="opacity-0 group-hover/item:opacity-100" />
    </Dropdown.Item>
  );
}
