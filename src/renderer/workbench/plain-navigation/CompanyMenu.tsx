/*
 * Lets the user change to another company or create one, from a button in the navigation. The
 * entries come from the company list, and choosing one calls `requestCompanySwitch`. The create
 * dialog calls the same function when it is done, so both ways lead through one switch.
 */
import { BuildingsIcon } from "@phosphor-icons/react/Buildings";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { CreateOrganizationDialogContainer } from "../../shell/companies/CreateOrganizationDialog.tsx";
import { useCompanyList } from "../../shell/companies/companyList.ts";
import { requestCompanySwitch } from "../../shell/companies/companySwitch.ts";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui-kit/overlays/DropdownMenu.tsx";
import { NavigationButton } from "./NavigationButton.tsx";

export function CompanyMenu({ currentCompanyId }: { currentCompanyId: string }) {
  const { t } = useTranslation("common");
  // Held out here, with the dialog beside the menu and not in it: the menu's content goes away
  // when it closes, and would take the dialog along.
  const [isCreating, setCreating] = useState(false);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={
            <NavigationButton
              data-account-item="switch-organization"
              Icon={BuildingsIcon}
              label={t("confirmSwitchCompany")}
            />
          }
        />
        <DropdownMenuContent className="min-w-52 bg-popover">
          <CompanyItems currentCompanyId={currentCompanyId} />
          <DropdownMenuSeparator />
          <DropdownMenuItem onClick={() => setCreating(true)}>
            <PlusIcon />
            {t("createOrganization")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <CreateOrganizationDialogContainer
        open={isCreating}
        onOpenChange={setCreating}
        onCreated={requestCompanySwitch}
      />
    </>
  );
}

/** Mounted only while the menu is open. */
function CompanyItems({ currentCompanyId }: { currentCompanyId: string }) {
  const { t } = useTranslation("common");
  const { data: companies, isError } = useCompanyList(true);
  // Covers both a list that hasn't come and one that is empty. A list with entries is shown even
  // if `isError` is set, as after a failed reload.
  if (!companies?.length) {
    // Used only while there is no list at all; an empty one has its own text.
    const waitingKey = isError ? "unableToLoadOrganizations" : "loadingOrganizations";
    return (
      <p className="px-2 py-1.5 text-muted-foreground text-xs">
        {t(companies ? "noOrganizationsAvailable" : waitingKey)}
      </p>
    );
  }
  // A suspended company stays visible but can't be chosen. The current one gets the check mark yet
  // isn't disabled, so choosing it calls the switch as well.
  return companies.map(({ companyId, name, status }) => (
    <DropdownMenuItem
      key={companyId}
      disabled={status === "suspended"}
      onClick={() => requestCompanySwitch(companyId, name)}
    >
      <span className="flex-1 truncate">{name}</span>
      {status === "suspended" && <Badge>{t("suspended")}</Badge>}
      {companyId === currentCompanyId && <CheckIcon weight="bold" className="text-primary" />}
    </DropdownMenuItem>
  ));
}
