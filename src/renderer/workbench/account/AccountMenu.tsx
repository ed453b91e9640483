/*
 * Lays out the account menu and connects its items to what they start. Pages, feedback, update
 * checks and web links are opened from here, while dialogs are only requested from the owner
 * through a callback. Some items depend on the member's access or on the page settings.
 */
import type { Icon } from "@phosphor-icons/react";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { BuildingsIcon } from "@phosphor-icons/react/Buildings";
import { ChatTextIcon } from "@phosphor-icons/react/ChatText";
import { HeadsetIcon } from "@phosphor-icons/react/Headset";
import { SignOutIcon } from "@phosphor-icons/react/SignOut";
import { type ReactNode, useEffect, useState } from "react";
import { sidebarText } from "../../i18n/sidebarTexts.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { openExternalLink } from "../../shell/openExternalLink.ts";
import { pageSettings } from "../../shell/pageSettings.ts";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { showOpenFailure } from "../../shell/web-admin/openWebAdminPage.ts";
import { cn } from "../../ui-kit/cn.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import {
  DropdownMenuContent,
  type DropdownMenuContentProps,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from "../../ui-kit/overlays/DropdownMenu.tsx";
import { openFeedback } from "../feedback/useFeedbackStore.ts";
import { openTab } from "../open/openTab.ts";
import { PAGE_GLYPHS } from "../registry/pageGlyphs.ts";
import { ACCOUNT_ITEM } from "./accountItemLook.ts";
import { checkForUpdates } from "./checkForUpdates.tsx";
import { OrganizationSubmenu } from "./OrganizationSubmenu.tsx";
import { openEnterpriseManagement } from "./openEnterpriseManagement.ts";

/**
 * The menu only names the dialog it wants; whoever passes onOpenDialog has to handle all three.
 */
export type AccountDialog = "create-organization" | "contact-us" | "logout";

interface AccountMenuProps extends Pick<DropdownMenuContentProps, "side" | "align"> {
  onOpenDialog(dialog: AccountDialog): void;
}

interface ItemProps {
  id: string;
  /**
   * Capitalised because JSX takes a lower-case tag for an HTML element.
   */
  Icon: Icon;
  label: string;
  /**
   * The unknown result lets plain and async handlers fit alike.
   */
  onClick(): unknown;
  /** At the item's end. */
  children?: ReactNode;
}

/**
 * Marks items that lead to the browser. It keeps its space while invisible, so the label doesn't
 * move when the item is highlighted. It relies on the "group" class that Item sets.
 */
const LEAVES_APPLICATION = <ArrowSquareOutIcon className="invisible group-data-highlighted:visible" />;

export function AccountMenu({ onOpenDialog, ...placement }: AccountMenuProps) {
  const { t } = useTranslation("common");
  // False without an access context as well as with an empty list; a single resource code is
  // enough to show the management item.
  const managesSomething = useAppState(({ access }) => Boolean(access.context?.resourceCodes.length));
  const version = useAppVersion();
  return (
    <DropdownMenuContent {...placement} sideOffset={8} className="w-65 bg-popover">
      <OrganizationSubmenu onCreate={() => onOpenDialog("create-organization")} />
      <DropdownMenuSeparator />
      <Item id="settings" Icon={PAGE_GLYPHS.settings} label={t("settings")} onClick={openSettings} />
      {managesSomething && (
        <Item
          id="enterprise-management"
          Icon={BuildingsIcon}
          label={t("enterpriseManagement")}
          onClick={openEnterpriseManagement}
        >
          {LEAVES_APPLICATION}
        </Item>
      )}
      <DropdownMenuSeparator />
      <Item id="feedback" Icon={ChatTextIcon} label={t("feedback")} onClick={openFeedback} />
      <Item id="help" Icon={PAGE_GLYPHS.help} label={t("help")} onClick={openHelp}>
        {LEAVES_APPLICATION}
      </Item>
      <DropdownMenuSeparator />
      <Item id="check-for-updates" Icon={ArrowsClockwiseIcon} label={t("checkForUpdates")} onClick={checkForUpdates}>
        <span title={version} className="truncate text-muted-foreground text-xs">
          {version}
        </span>
      </Item>
      {pageSettings().contactQrImage.configured && (
        <Item id="contact-us" Icon={HeadsetIcon} label={t("contactUs")} onClick={() => onOpenDialog("contact-us")} />
      )}
      <DropdownMenuSeparator />
      <Item id="logout" Icon={SignOutIcon} label={t("logOut")} onClick={() => onOpenDialog("logout")} />
    </DropdownMenuContent>
  );
}

/**
 * The label takes the free space to its right and doesn't shrink, which pushes the children to the
 * end and leaves a long version to be truncated instead.
 */
function Item({ id, Icon, label, onClick, children }: ItemProps) {
  return (
    <DropdownMenuItem data-account-item={id} className={cn(ACCOUNT_ITEM, "group")} onClick={onClick}>
      <Icon size={16} />
      <span className="mr-auto shrink-0">{label}</span>
      {children}
    </DropdownMenuItem>
  );
}

/**
 * Undefined until the identity arrives, and for good if reading it fails. The item for update
 * checks works either way, just without a version beside it.
 */
function useAppVersion(): string | undefined {
  const [version, setVersion] = useState<string>();
  // The empty dependency list makes this one request per mount.
  useEffect(() => {
    window.systemAPI.getAppIdentity().then(
      ({ appVersion }) => setVersion(appVersion),
      // The menu does without it.
      () => {},
    );
  }, []);
  return version;
}

function openSettings(): void {
  void openTab({ kind: "settings" }, "nav");
}

/**
 * The help page is built on the configured website, so without one the user gets a message instead
 * of a broken link. A link that fails to open is reported to the user too.
 */
function openHelp(): void {
  const { url, configured } = pageSettings().website;
  if (configured) openExternalLink(`${url}/en/help/`).catch(showOpenFailure);
  else toast.error(sidebarText("helpNotSetUp"));
}
