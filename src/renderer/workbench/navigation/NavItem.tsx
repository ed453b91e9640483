/*
 * Renders one page link as a full row or as a square rail button. `useNavItem` works out the
 * link's attributes, icon, label, active state and count for both, so the two forms differ in
 * layout alone. The front tab's kind decides which item is active, and the unread count comes from
 * the inbox store.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { cn } from "../../ui-kit/cn.ts";
import { writeIn } from "../assistant/writeIn.ts";
import { AppLink } from "../links/AppLink.tsx";
import { useActiveTabKind } from "../tabs/useWorkspaceTabsStore.ts";
import { CountBadge } from "./CountBadge.tsx";
import { RailCaption } from "./RailCaption.tsx";
import { CHOSEN, NAV_ROW, RAIL_BUTTON } from "./railLook.ts";
import { isNavItemActive, type SidebarItem } from "./sidebarItems.ts";

export function NavItem({ item, indented }: { item: SidebarItem; indented?: boolean }) {
  const { link, active, icon, label, count } = useNavItem(item);
  return (
    <AppLink {...link} className={cn(NAV_ROW, indented ? "h-8 pl-6" : "h-9", active && [CHOSEN, "font-medium"])}>
      {icon}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <CountBadge count={count} />
    </AppLink>
  );
}

export function RailNavItem({ item }: { item: SidebarItem }) {
  const { link, active, icon, label, count } = useNavItem(item);
  // The caption is a tooltip, so the name is also in the link as hidden text for screen readers.
  return (
    <RailCaption content={label}>
      <AppLink {...link} className={cn(RAIL_BUTTON, active && CHOSEN)}>
        {icon}
        <span className="sr-only">{label}</span>
        <CountBadge count={count} onIcon />
      </AppLink>
    </RailCaption>
  );
}

function useNavItem(item: SidebarItem) {
  const { id, href, labelKey, Icon } = item;
  const { t } = useTranslation("common");
  const active = isNavItemActive(item, useActiveTabKind());
  // Other items select a constant 0, so a new unread count does not render them again, and
  // CountBadge draws nothing for 0.
  const count = useInboxBadgeStore(({ unreadCount }) => (id === "inbox" ? unreadCount : 0));
  const color = active ? "text-primary" : "text-gray-600";
  return {
    link: {
      href,
      draggable: false,
      "data-nav-item": id,
      "aria-current": active ? ("page" as const) : undefined,
      // Home does a second thing besides opening its page. The handler must not prevent the
      // default, because AppLink then leaves the click alone.
      onClick: () => id === "home" && writeIn("home"),
    },
    icon: <Icon size={18} weight={active ? "fill" : "regular"} className={cn("shrink-0", color)} />,
    label: t(labelKey),
    active,
    count,
  };
}
