/*
 * Shows a sidebar group either as a heading that folds its indented rows or, in the collapsed
 * rail, as a button with a menu. Both forms render all children they are given, so hidden items
 * have to be left out beforehand.
 */
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { DropdownMenuItem } from "../../ui-kit/overlays/DropdownMenu.tsx";
import { AppLink } from "../links/AppLink.tsx";
import { useActiveTabKind } from "../tabs/useWorkspaceTabsStore.ts";
import { FoldCaret } from "./FoldCaret.tsx";
import { NavItem } from "./NavItem.tsx";
import { RailMenuButton } from "./RailMenuButton.tsx";
import { NAV_ROW } from "./railLook.ts";
import { isNavItemActive, type SidebarGroup } from "./sidebarItems.ts";

export function NavGroup({ group: { labelKey, Icon, children } }: { group: SidebarGroup }) {
  // The button's accessible name says what a press will do, so it changes with `open`, while the
  // visible text stays the group's name.
  const { t } = useTranslation("common");
  // The fold state lives in this component: a group starts open again after the sidebar was
  // collapsed and expanded.
  const [open, setOpen] = useState(true);
  return (
    <>
      <button
        type="button"
        aria-label={t(open ? "collapseItem" : "expandItem", { item: t(labelKey) })}
        className={cn(NAV_ROW, "h-9")}
        onClick={() => setOpen(!open)}
      >
        <Icon size={18} className="shrink-0 text-gray-600" />
        <span className="min-w-0 flex-1 truncate">{t(labelKey)}</span>
        <FoldCaret open={open} />
      </button>
      {open && children.map((item) => <NavItem key={item.id} item={item} indented />)}
    </>
  );
}

export function RailNavGroup({ group: { labelKey, Icon, children } }: { group: SidebarGroup }) {
  const { t } = useTranslation("common");
  // The children are out of sight until the menu opens, so the button itself is marked when one of
  // them matches the front tab.
  const activeTabKind = useActiveTabKind();
  return (
    <RailMenuButton
      Icon={Icon}
      label={t(labelKey)}
      active={children.some((item) => isNavItemActive(item, activeTabKind))}
    >
      {children.map((item) => (
        <DropdownMenuItem key={item.id} render={<AppLink href={item.href} />}>
          <item.Icon />
          {t(item.labelKey)}
        </DropdownMenuItem>
      ))}
    </RailMenuButton>
  );
}
