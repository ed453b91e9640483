/*
 * Tells the user that there are no applications, or no menus in the chosen one. `kind` picks the
 * icon and the texts from a table, and the administrator role picks the description.
 * Administrators also get a button that opens the management page.
 */
import { ListDashesIcon } from "@phosphor-icons/react/ListDashes";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useIsAdministrator } from "../../shell/access/useIsAdministrator.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { openEnterpriseManagement } from "../account/openEnterpriseManagement.ts";

/**
 * Apart from `Icon`, the values are translation keys. The type of `kind` is derived from this
 * table, so a new entry is accepted as a prop at once. A null `forMember` leaves other users with
 * the title alone.
 */
const STATES = {
  apps: {
    Icon: SquaresFourIcon,
    brief: "noBusinessAppsAvailable",
    title: "noBusinessAppsTitle",
    forManager: "noBusinessAppsManagementDescription",
    forMember: null,
  },
  menus: {
    Icon: ListDashesIcon,
    brief: "noBusinessMenusAvailable",
    title: "noBusinessMenusTitle",
    forManager: "noBusinessMenusManagementDescription",
    forMember: "noBusinessMenusMemberDescription",
  },
} as const;

/** The collapsed navigation has no room for it, and tells only screen readers. */
export function BusinessEmptyState({ kind, collapsed }: { kind: keyof typeof STATES; collapsed: boolean }) {
  const { t } = useTranslation("common");
  const isManager = useIsAdministrator();
  const { Icon, brief, title, forManager, forMember } = STATES[kind];
  // Stands after the hooks, so that they run in the same order whether the navigation is collapsed
  // or not.
  if (collapsed) return <p className="sr-only">{t(brief)}</p>;
  // Null for a member without applications. The `&&` below then passes the null on instead of
  // looking up a translation.
  const description = isManager ? forManager : forMember;
  return (
    <StatusPanel
      role="status"
      className="px-2"
      icon={<Icon />}
      title={t(title)}
      description={description && t(description)}
    >
      {isManager && (
        <Button size="sm" variant="outline" onClick={openEnterpriseManagement}>
          {t("enterpriseManagementConsole")}
        </Button>
      )}
    </StatusPanel>
  );
}
