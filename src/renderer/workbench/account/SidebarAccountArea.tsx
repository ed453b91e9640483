/*
 * Renders the account button with its menu, the notification button and three dialogs. The menu
 * asks for a dialog through `openDialog`, the `dialog` value then decides which one is open, and
 * each dialog resets that value through `close`. Collapsing the navigation changes the direction,
 * the place of the notification button and the side on which the menu opens, but not the dialogs.
 */
import { CreateOrganizationDialogContainer } from "../../shell/companies/CreateOrganizationDialog.tsx";
import { requestCompanySwitch } from "../../shell/companies/companySwitch.ts";
import { useLogout } from "../../shell/sign-in/useLogout.ts";
import { useLastingState } from "../../shell/state/lastingState.tsx";
import { cn } from "../../ui-kit/cn.ts";
import { DropdownMenu } from "../../ui-kit/overlays/DropdownMenu.tsx";
import { NotificationButton } from "../notifications/NotificationButton.tsx";
import { AccountButton } from "./AccountButton.tsx";
import { type AccountDialog, AccountMenu } from "./AccountMenu.tsx";
import { ContactUsDialog } from "./ContactUsDialog.tsx";
import { LogoutDialog } from "./LogoutDialog.tsx";

/** The foot of the navigation: the account with its menu and dialogs, and the bell. */
export function SidebarAccountArea({ collapsed }: { collapsed: boolean }) {
  // One value instead of a flag for each dialog, so two of them can't be open together.
  const [dialog, setDialog] = useLastingState<AccountDialog | null>("account-dialog", null);
  const { logOut, isLoggingOut } = useLogout();
  // Ignores any argument, so every call from `onOpenChange` closes the dialog.
  const close = () => setDialog(null);
  // While a logout is running, asking for its dialog changes nothing, and whatever is open stays.
  // The other two open as usual.
  function openDialog(wanted: AccountDialog): void {
    if (wanted !== "logout" || !isLoggingOut) setDialog(wanted);
  }

  return (
    <div className={cn("flex shrink-0 items-center gap-1", collapsed ? "flex-col pb-2" : "border-t p-2")}>
      {collapsed && <NotificationButton collapsed />}
      <DropdownMenu>
        <AccountButton collapsed={collapsed} />
        {/* No window is so low that the menu wouldn't fit above the button. */}
        <AccountMenu side={collapsed ? "right" : "top"} align={collapsed ? "end" : "start"} onOpenDialog={openDialog} />
      </DropdownMenu>
      {!collapsed && <NotificationButton collapsed={false} />}
      {dialog === "create-organization" && (
        <CreateOrganizationDialogContainer open onOpenChange={close} onCreated={requestCompanySwitch} />
      )}
      <ContactUsDialog open={dialog === "contact-us"} onOpenChange={close} />
      <LogoutDialog open={dialog === "logout"} isLoggingOut={isLoggingOut} onConfirm={logOut} onClose={close} />
    </div>
  );
}
