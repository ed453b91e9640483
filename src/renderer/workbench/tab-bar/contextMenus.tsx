/*
 * Shows the menu of a tab or of a group for as long as the store names one. Both components read
 * that id, build items whose clicks call store actions, and leave placing and closing to
 * `MenuUnder`. It finds the tab or tag by its element id, so no ref has to pass between the strip
 * and the menus.
 */
import type { ReactNode } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Separator } from "../../ui-kit/display/Separator.tsx";
import { Dropdown } from "../../ui-kit/overlays/Dropdown.tsx";
import { groupTagId, tabButtonId } from "../tabs/tabElementIds.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";

export function TabContextMenu() {
  const { t } = useTranslation("common");
  const tab = useWorkspaceTabsStore(({ tabsById, contextMenuTabId }) => tabsById[contextMenuTabId ?? ""]);
  // Covers both no menu being asked for and a tab that is gone while its menu is open.
  if (!tab) return null;
  const { id, pinned } = tab;
  const tabs = workspaceTabs();
  // The key gives each tab a menu of its own: a right click on another tab mounts a new one
  // instead of moving the old.
  return (
    <MenuUnder key={id} elementId={tabButtonId(id)} onClose={tabs.closeContextMenu}>
      <Dropdown.Item onClick={() => tabs.refreshTab(id)}>{t("refreshTab")}</Dropdown.Item>
      <Dropdown.Item onClick={() => (pinned ? tabs.unpinTab(id) : tabs.pinTab(id))}>
        {t(pinned ? "unpinTab" : "pinTab")}
      </Dropdown.Item>
      <Separator className="my-1" />
      <Dropdown.Item onClick={() => tabs.closeTab(id, "context_menu")}>{t("closeTab")}</Dropdown.Item>
      {!pinned && (
        <Dropdown.Item onClick={() => tabs.closeOtherTabsInGroup(id)}>{t("closeOtherTabsInGroup")}</Dropdown.Item>
      )}
      <Dropdown.Item onClick={() => tabs.closeOtherTabs(id)}>
        {t(pinned ? "closeOtherGroupsAndTabs" : "closeOtherTabs")}
      </Dropdown.Item>
    </MenuUnder>
  );
}

export function GroupContextMenu() {
  const { t } = useTranslation("common");
  const groupKey = useWorkspaceTabsStore((tabs) => tabs.contextMenuGroupKey);
  if (groupKey === null) return null;
  const { closeGroup, closeGroupContextMenu } = workspaceTabs();
  return (
    <MenuUnder key={groupKey} elementId={groupTagId(groupKey)} onClose={closeGroupContextMenu}>
      <Dropdown.Item onClick={() => closeGroup(groupKey)}>{t("closeGroup")}</Dropdown.Item>
    </MenuUnder>
  );
}

function MenuUnder({ elementId, onClose, children }: { elementId: string; onClose(): void; children: ReactNode }) {
  // `open` is constantly true, so the menu goes away only by unmounting: a request to close calls
  // `onClose`, and the store then has to drop the id.
  return (
    <Dropdown.Root open onOpenChange={(open) => open || onClose()}>
      <Dropdown.Popup placement="bottom-start" anchor={() => document.getElementById(elementId)}>
        {children}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
