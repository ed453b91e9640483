/*
 * Draws a card from the access context in the app state, with the company menu and the logout
 * button below it. All hooks run before the early return for a missing context, as React needs the
 * same hooks in the same order at each render. The offline notice is positioned absolutely, so the
 * card doesn't move when it comes or goes.
 */
import { WifiSlashIcon } from "@phosphor-icons/react/WifiSlash";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Avatar } from "../../ui-kit/display/Avatar.tsx";
import { appShellTexts } from "../appShellTexts.ts";
import { useLogout } from "../sign-in/useLogout.ts";
import { AppFrame } from "../startup/AppFrame.tsx";
import { useAppState } from "../state/useAppStateStore.ts";
import { useOnlineStatus } from "../useOnlineStatus.ts";
import { CompanyMenu } from "./CompanyMenu.tsx";

/** Stands in the workbench's slot until that is built: who is signed in, and the two ways out. */
export function SignedInScreen() {
  const { t } = useTranslation("common");
  const texts = useTexts(appShellTexts);
  const access = useAppState((appState) => appState.access.context);
  const isOnline = useOnlineStatus();
  const { logOut, isLoggingOut } = useLogout();
  // Between two companies.
  if (!access) return <AppFrame>{null}</AppFrame>;

  const { member, account, company } = access;
  const contact = account.email ?? account.phone;
  // The first value that isn't null or undefined wins. With no display name, no email and the
  // phone "555", `contact` and `name` are both "555", so the contact line below is left out and
  // the avatar falls back to "5". Spreading the name there splits it by code points, so a
  // character made of two UTF-16 units isn't cut in half.
  const name = member.displayName ?? contact ?? account.id;
  return (
    <AppFrame>
      <div className="flex w-80 flex-col items-center">
        <Avatar size="xl" src={member.avatarUrl} fallback={[...name][0]} className="bg-tag-blue text-tag-blue-strong" />
        <h1 className="mt-4 max-w-full truncate font-semibold text-xl">{name}</h1>
        {contact !== name && <p className="mt-1 max-w-full truncate text-muted-foreground">{contact}</p>}
        <dl className="my-6 flex w-full justify-between gap-4 border-y py-3">
          <dt className="shrink-0 text-muted-foreground">{texts("signedInTo")}</dt>
          <dd className="truncate font-medium">{company.name}</dd>
        </dl>
        <CompanyMenu currentCompanyId={company.id} />
        <Button fullWidth variant="outline" className="mt-2" loading={isLoggingOut} onClick={logOut}>
          {t(isLoggingOut ? "loggingOut" : "logOut")}
        </Button>
      </div>
      {!isOnline && (
        <p
          role="status"
          className="absolute top-0 flex items-center gap-2 rounded-md bg-warning-tint px-3 py-1.5 text-warning"
        >
          <WifiSlashIcon aria-hidden size={16} />
          {t("currentlyOfflineSomeFeaturesAreUnavailable")}
        </p>
      )}
    </AppFrame>
  );
}
