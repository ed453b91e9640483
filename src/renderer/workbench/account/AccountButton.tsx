/*
 * Shows the signed-in member and company as the trigger of the account menu, in a wide and a
 * collapsed form.
 */
import { UserIcon } from "@phosphor-icons/react/User";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { cn } from "../../ui-kit/cn.ts";
import { Avatar } from "../../ui-kit/display/Avatar.tsx";
import { DropdownMenuTrigger } from "../../ui-kit/overlays/DropdownMenu.tsx";
import { RailCaption } from "../navigation/RailCaption.tsx";
import { RAIL_BUTTON } from "../navigation/railLook.ts";

/** Who is signed in, and where. It opens the menu around it. */
export function AccountButton({ collapsed }: { collapsed: boolean }) {
  const { t } = useTranslation("common");
  const access = useAppState((appState) => appState.access.context);
  // Without an access context, both lines still have text: a translated placeholder here and a
  // fixed name for the company. An empty display name is not replaced, as ?? reacts only to null
  // and undefined.
  const name = access?.member.displayName ?? t("newUser");
  const company = access?.company.name ?? "Korvane AI";
  // When collapsed, name and company are hidden from sight but kept for screen readers, and the
  // caption takes over for the eye. When expanded, the caption's content is false.
  return (
    <RailCaption content={collapsed && t("account")}>
      <DropdownMenuTrigger
        data-slot="account-button"
        data-company={company}
        className={cn(RAIL_BUTTON, !collapsed && "flex size-auto min-w-0 flex-1 gap-2.5 p-1 text-left")}
      >
        <span className="sr-only">{t("openAccountMenu")}</span>
        <Avatar
          src={access?.member.avatarUrl}
          fallback={<UserIcon size={18} />}
          className="bg-tag-cyan text-tag-cyan-strong"
        />
        <span className={collapsed ? "sr-only" : "min-w-0"}>
          <span className="block truncate font-medium text-foreground text-sm">{name}</span>
          <span className="block truncate text-muted-foreground text-xs">{company}</span>
        </span>
      </DropdownMenuTrigger>
    </RailCaption>
  );
}
