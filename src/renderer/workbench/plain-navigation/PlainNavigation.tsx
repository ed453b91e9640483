/*
 * Draws the navigation column: the Mac title bar or a toggle where they are wanted, the page
 * buttons, and the account block at the foot. The access context in the app state supplies the
 * member, account and company shown there. The mode is written to `data-mode` on the outer
 * element, from which the labels further down learn when to hide.
 */
import { SignOutIcon } from "@phosphor-icons/react/SignOut";
import { useTranslation } from "../../i18n/useTranslation.ts";
import type { AccessContext } from "../../shell/access/AccessContext.ts";
import { useLogout } from "../../shell/sign-in/useLogout.ts";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { Avatar } from "../../ui-kit/display/Avatar.tsx";
import { MacNavigationTitleBar } from "../frame/chrome/MacNavigationTitleBar.tsx";
import { NavigationToggle } from "../frame/chrome/NavigationToggle.tsx";
import type { NavigationSidebarProps } from "../frame/regionSlots.ts";
import { CompanyMenu } from "./CompanyMenu.tsx";
import { NavigationButton } from "./NavigationButton.tsx";
import { PageButtons } from "./PageButtons.tsx";

/** Stands in the navigation until the sidebars are built: the pages, who is signed in, and the two ways out. */
export function PlainNavigation({ isMac, isMacFullScreen, showCollapsedToggle, ...toggle }: NavigationSidebarProps) {
  // Without an access context the page buttons stay, and only the account block is missing.
  const access = useAppState((appState) => appState.access.context);
  // The group has to be called `navigation`: the buttons and the account text look for it by that
  // name, and their labels would stay visible in the collapsed mode without it.
  return (
    <div data-mode={toggle.mode} className="group/navigation flex h-full flex-col">
      {isMac && <MacNavigationTitleBar isMacFullScreen={isMacFullScreen} {...toggle} />}
      {showCollapsedToggle && toggle.mode === "collapsed" && (
        <div className="self-center">
          <NavigationToggle {...toggle} />
        </div>
      )}
      <PageButtons />
      {access && <Account {...access} />}
    </div>
  );
}

function Account({ member, account, company }: AccessContext) {
  const { t } = useTranslation("common");
  const { logOut, isLoggingOut } = useLogout();
  // Only null or undefined passes on to the next: a member with neither display name nor email is
  // shown by phone, and by id if that is missing too.
  const name = member.displayName ?? account.email ?? account.phone ?? account.id;
  // Spreading the name splits it by code points, so a first character such as an emoji isn't cut
  // in half for the avatar.
  return (
    <div className="mt-auto flex flex-col gap-0.5 border-t p-2">
      <div data-company={company.name} className="flex items-center gap-2.5 p-1.5">
        <Avatar src={member.avatarUrl} fallback={[...name][0]} className="bg-tag-blue text-tag-blue-strong" />
        <div className="min-w-0 group-data-[mode=collapsed]/navigation:sr-only">
          <p className="truncate font-medium">{name}</p>
          <p className="truncate text-muted-foreground text-xs">{company.name}</p>
        </div>
      </div>
      <CompanyMenu currentCompanyId={company.id} />
      <NavigationButton
        data-account-item="logout"
        Icon={SignOutIcon}
        label={t(isLoggingOut ? "loggingOut" : "logOut")}
        loading={isLoggingOut}
        onClick={logOut}
      />
    </div>
  );
}
