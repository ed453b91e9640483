/*
 * Lists the user's companies in a submenu, to switch to one or to create another. The open state
 * is kept here and handed to the company list hook. Being offline or having a switch requested or
 * under way blocks the trigger, the companies and the create item together. The list itself goes
 * from loading or failed to empty or filled, and its first entry keeps its identity throughout.
 */
import { BuildingsIcon } from "@phosphor-icons/react/Buildings";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { useCompanyList } from "../../shell/companies/companyList.ts";
import { requestCompanySwitch, useSwitchRequestStore } from "../../shell/companies/companySwitch.ts";
import { useSessionScope } from "../../shell/state/sessionScope.ts";
import { useCompanySwitchStore } from "../../shell/state/useCompanySwitchStore.ts";
import { useOnlineStatus } from "../../shell/useOnlineStatus.ts";
import { cn } from "../../ui-kit/cn.ts";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from "../../ui-kit/overlays/DropdownMenu.tsx";
import { ACCOUNT_ITEM } from "./accountItemLook.ts";

/** What says that the list is loading becomes its first company, and so keeps the focus. */
const FIRST = "first";

export function OrganizationSubmenu({ onCreate }: { onCreate(): void }) {
  const { t } = useTranslation("common");
  const [open, setOpen] = useState(false);
  const isOnline = useOnlineStatus();
  const isRequested = useSwitchRequestStore(({ status }) => status !== "none");
  const isSwitching = useCompanySwitchStore((store) => store.switchingTargetCompanyId !== null);
  // Passed to the items as well as to the trigger, because the connection can drop or a switch can
  // begin while the submenu is already open.
  const disabled = !isOnline || isRequested || isSwitching;
  const list = useCompanyList(open);
  return (
    <DropdownMenuSub open={open} onOpenChange={setOpen}>
      {/* By itself it opens only for a pointer that rests on it, and a quick click would do nothing. */}
      <DropdownMenuSubTrigger
        data-account-item="switch-organization"
        disabled={disabled}
        className={ACCOUNT_ITEM}
        onClick={() => setOpen(true)}
      >
        <BuildingsIcon size={16} />
        {t("switchOrganization")}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent sideOffset={8} className="flex max-h-50 w-52 flex-col bg-popover">
        <div className="min-h-0 overflow-y-auto">
          <CompanyItems disabled={disabled} list={list} />
        </div>
        <DropdownMenuSeparator className="shrink-0" />
        {/* Until the companies are there, it would get the keys and clicks that are meant for one of them. */}
        <DropdownMenuItem disabled={disabled || list.isPending} className={ACCOUNT_ITEM} onClick={onCreate}>
          <PlusIcon size={16} />
          {t("createOrganization")}
        </DropdownMenuItem>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/**
 * Draws the companies, or one item in their place that says the list is loading, has failed or is
 * empty.
 */
function CompanyItems({ disabled, list }: { disabled: boolean; list: ReturnType<typeof useCompanyList> }) {
  const { t } = useTranslation("common");
  const currentCompanyId = useSessionScope()?.companyId;
  const { data: companies, isError, refetch } = list;
  if (!companies?.length) {
    // Only a failure without any data counts, so companies that are already there stay on show if
    // a later load fails.
    const hasFailed = !companies && isError;
    const waitingKey = hasFailed ? "unableToLoadOrganizations" : "loadingOrganizations";
    // An array with the same key as the first company below, so that React keeps the element when
    // the list arrives. It stays enabled while loading, or it couldn't hold the focus, and
    // clicking it then does nothing. After a failure a click loads again, and the menu stays open
    // to show the result. Only the empty list disables it.
    return [
      <DropdownMenuItem
        key={FIRST}
        disabled={Boolean(companies)}
        closeOnClick={false}
        className={cn(ACCOUNT_ITEM, "flex-wrap gap-y-0 py-1.5 text-muted-foreground data-disabled:opacity-100")}
        onClick={() => hasFailed && refetch()}
      >
        {t(companies ? "noOrganizationsAvailable" : waitingKey)}
        {hasFailed && <span className="font-medium text-foreground underline">{t("retry")}</span>}
      </DropdownMenuItem>,
    ];
  }
  // Three companies a, b and c get the keys "first", b and c.
  return companies.map(({ companyId, name, status }, index) => {
    // Without a session scope there is no current company, and none is marked.
    const isCurrent = companyId === currentCompanyId;
    // A sole company is disabled, as there is nothing to switch to, and so is a suspended one. The
    // current company keeps its full opacity even then, so it remains readable as the selected
    // one.
    return (
      <DropdownMenuItem
        key={index > 0 ? companyId : FIRST}
        title={name}
        aria-current={isCurrent}
        disabled={disabled || companies.length === 1 || status === "suspended"}
        className={cn(ACCOUNT_ITEM, isCurrent && "font-medium text-primary data-disabled:opacity-100")}
        onClick={() => requestCompanySwitch(companyId, name)}
      >
        <span className="flex-1 truncate">{name}</span>
        {status === "suspended" && <Badge>{t("suspended")}</Badge>}
        {isCurrent && <CheckIcon weight="bold" className="text-primary" />}
      </DropdownMenuItem>
    );
  });
}
