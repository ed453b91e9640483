/*
 * Describes the navigation as plain data: a main block, groups with children, and single entries
 * at the top level. Entries made by the helper at the end take their label, link and glyph from
 * the shared registries, and the others are written out in place. The functions in between read an
 * item and tell whether it is listed and whether it is lit for the active tab; they change
 * nothing.
 */
import type { Icon } from "@phosphor-icons/react";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { ToolboxIcon } from "@phosphor-icons/react/Toolbox";
import { NAVIGATION_GLYPHS, PAGE_GLYPHS } from "../registry/pageGlyphs.ts";
import type { WorkspacePageKind } from "../registry/pagePayloads.ts";
import {
  type NavigationKey,
  type TextKey,
  workspaceNavigationRegistry,
} from "../registry/workspaceNavigationRegistry.ts";

interface Entry {
  id: string;
  labelKey: TextKey;
  Icon: Icon;
}

export interface SidebarItem extends Entry {
  href?: string;
  /**
   * Several kinds can light one item, so a detail page keeps its list's item lit: "skills" is
   * active for a tab of kind "skills" or "skill-detail".
   */
  activeKinds?: WorkspacePageKind[];
  activeWhenWorkspaceEmpty?: boolean;
  hiddenInSidebar?: boolean;
}

export interface SidebarGroup extends Entry {
  children: SidebarItem[];
}

/** The AI rail, from top to bottom. */
export interface SidebarItems {
  main: SidebarItem[];
  groups: SidebarGroup[];
  topLevel: SidebarItem[];
}

export const sidebarItems: SidebarItems = {
  main: [
    { ...registered("home"), activeWhenWorkspaceEmpty: true },
    registered("browser", "browser"),
    registered("inbox", "inbox"),
    registered("analysis", "analysis"),
  ],
  groups: [
    {
      id: "workhub",
      labelKey: "workhub",
      Icon: ToolboxIcon,
      children: [
        { ...registered("workhub/product-management", "workhub/product-management"), hiddenInSidebar: true },
        { ...registered("workhub/finance-management", "workhub/finance-management"), hiddenInSidebar: true },
      ],
    },
  ],
  topLevel: [
    {
      id: "scheduled-tasks",
      labelKey: "scheduledTasks",
      Icon: PAGE_GLYPHS.schedule,
      href: "app://workspace/schedule",
      activeKinds: ["schedule"],
    },
    registered("skills", "skills", "skill-detail"),
    registered("appstore", "appstore", "appstore-detail"),
    { id: "application-authorization", labelKey: "applicationAuthorization", Icon: KeyIcon, hiddenInSidebar: true },
  ],
};

export function isVisibleInSidebar(item: SidebarItem): boolean {
  return !item.hiddenInSidebar;
}

/**
 * Copies each group with just its visible children, then drops a group left with none, so the
 * given groups stay as they were. For the items above the result is empty, since both children of
 * "workhub" are hidden.
 */
export function visibleNavGroups(groups: SidebarGroup[]): SidebarGroup[] {
  return groups
    .map((group) => ({ ...group, children: group.children.filter(isVisibleInSidebar) }))
    .filter(({ children }) => children.length > 0);
}

/** Without an active tab the workspace is empty, and shows the home page. */
export function isNavItemActive(item: SidebarItem, activeTabKind: string | null): boolean {
  if (activeTabKind === null) return item.activeWhenWorkspaceEmpty === true;
  // An item without kinds, such as "home" with its empty list, isn't active for any open tab.
  return item.activeKinds?.some((kind) => kind === activeTabKind) ?? false;
}

function registered(key: NavigationKey, ...activeKinds: WorkspacePageKind[]): SidebarItem {
  const { labelKey, link } = workspaceNavigationRegistry[key];
  return { id: key, labelKey, Icon: NAVIGATION_GLYPHS[key], href: link, activeKinds };
}
