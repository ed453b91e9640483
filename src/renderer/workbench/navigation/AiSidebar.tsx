/*
 * Shows the main rows, one group and the top-level rows in that order, as full rows or as rail
 * buttons depending on `collapsed`.
 */
import { NavGroup, RailNavGroup } from "./NavGroup.tsx";
import { NavItem, RailNavItem } from "./NavItem.tsx";
import {
  isVisibleInSidebar,
  type SidebarItem,
  type SidebarItems,
  sidebarItems,
  visibleNavGroups,
} from "./sidebarItems.ts";

/** The application's own pages. */
export function AiSidebar({ collapsed, items = sidebarItems }: { collapsed: boolean; items?: SidebarItems }) {
  const Item = collapsed ? RailNavItem : NavItem;
  const Group = collapsed ? RailNavGroup : NavGroup;
  // Takes the first visible group and no more; with none, `group` is undefined and its place stays
  // empty.
  const [group] = visibleNavGroups(items.groups);
  const rows = (list: SidebarItem[]) =>
    list.filter(isVisibleInSidebar).map((item) => <Item key={item.id} item={item} />);
  return (
    <>
      {rows(items.main)}
      {group && <Group group={group} />}
      {!collapsed && <hr className="m-2" />}
      {rows(items.topLevel)}
    </>
  );
}
