/*
 * Shows which account a plugin is connected to and offers the step that fits: authorize, sync the
 * profile again, or authorize anew. The main component gathers the plugin's status, its install
 * flow, the profile query and the state of the profile sync, and picks one card from them in a
 * fixed order. The cards draw what they are given and start the flows, but keep no result
 * themselves. Where no card applies, the whole section is left out, title included.
 */
import { isTerminalSessionStatus, type PluginRecord, type PluginUserProfileResponse } from "@korvane/protocol";
import { UserCircleIcon } from "@phosphor-icons/react/UserCircle";
import { type ReactNode, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Avatar } from "../../../ui-kit/display/Avatar.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { StatusIcon } from "../../../ui-kit/feedback/StatusIcon.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { openPluginAuthorizationSession, reauthorizePlugin, resumeAuthorization } from "../flows/pluginActions.ts";
import { usePluginUserProfile } from "../service/pluginQueries.ts";
import { isPluginInstalledLike, type PluginDisplayStatus } from "../service/pluginStatus.ts";
import { syncPluginUserProfile } from "../service/syncPluginUserProfile.ts";
import type { PluginFlow } from "../service/usePluginInstallFlowStore.ts";
import { usePluginProfileSyncStatus } from "../service/usePluginSyncStatusStore.ts";
import { ActionButton } from "./ActionButton.tsx";
import { formatPluginDateTime } from "./formatPluginDateTime.ts";
import { Section } from "./Section.tsx";

interface PluginAuthorizationProps {
  plugin: PluginRecord;
  status: PluginDisplayStatus;
  flow: PluginFlow | undefined;
}

/**
 * Shared by the three account cards, so the frame stays the same when one replaces another.
 */
const CARD = "flex flex-wrap items-center gap-3 rounded-lg border border-border p-4";

/** Whose account the plugin acts for, and the way to a new authorization. */
export function PluginAuthorization({ plugin, status, flow }: PluginAuthorizationProps) {
  const { t } = useTranslation("plugins");
  const { name, state } = plugin;
  // The profile is only asked for once the plugin counts as installed.
  const { data: profile, isLoading } = usePluginUserProfile(name, { enabled: isPluginInstalledLike(plugin) });
  const sync = usePluginProfileSyncStatus(name);

  // The order decides. Pending authorization goes first, so that a profile from before doesn't
  // pass for a connection. A failed sync goes before the profile and shows the known account
  // within its warning. A known profile goes before "syncing", so a sync in the background doesn't
  // replace the card with a spinner.
  function content(): ReactNode {
    if (status === "pending-auth") {
      // A session whose status isn't known yet counts as open. Without an id, or with a terminal
      // status, the button resumes the authorization instead of going to the session.
      const isChatOpen = flow?.sessionId && !(flow.sessionStatus && isTerminalSessionStatus(flow.sessionStatus));
      // A `sessionId` of null is not the same as no flow: null disables the button, while without
      // a flow it can be pressed and resumes the authorization. `async` makes a promise of either
      // branch, as `act` requires.
      return (
        <NotConnected>
          <ActionButton
            size="sm"
            disabled={flow?.sessionId === null}
            act={async () => (isChatOpen ? openPluginAuthorizationSession(name) : resumeAuthorization(name, state))}
          >
            {t("gotoAuthButton")}
          </ActionButton>
        </NotConnected>
      );
    }
    if (sync.status === "failed") return <SyncFailed plugin={plugin} reason={sync.errorMessage} profile={profile} />;
    if (profile) return <Connected plugin={plugin} profile={profile} />;
    if (sync.status === "syncing") return <Waiting text={t("syncingAuthProfile")} />;
    if (isLoading) return <Waiting text={t("loadingAuth")} />;
    // During an installation nothing is shown, where "not connected" would sound like a result.
    return status === "installing" ? null : <NotConnected />;
  }

  // Called as a function and not drawn as a component, because its null has to be seen here to
  // leave out the title. As a component it would also be a new type on each draw, and its cards
  // would lose their state, such as an open dialog.
  const shown = content();
  return shown && <Section title={t("authManagementTitle")}>{shown}</Section>;
}

function Waiting({ text }: { text: string }) {
  return <LoadingState text={text} className="justify-start py-0" />;
}

/**
 * Pending authorization passes its button as `children`; the plain case passes none and shows only
 * the hint.
 */
function NotConnected({ children }: { children?: ReactNode }) {
  const { t } = useTranslation("plugins");
  return (
    <div className={CARD}>
      <UserCircleIcon size={40} weight="light" className="shrink-0 text-gray-500" />
      <div className="min-w-48 flex-1">
        <p className="font-medium">{t("authStatusNotConnected")}</p>
        <p className="text-muted-foreground">{t("authNotConnectedHint")}</p>
      </div>
      {children}
    </div>
  );
}

interface AccountProps {
  plugin: PluginRecord;
  profile: PluginUserProfileResponse;
}

/**
 * `profile` may be missing, since a sync can fail before there has ever been one.
 */
function SyncFailed({ plugin, reason, profile }: Partial<AccountProps> & { plugin: PluginRecord; reason: string }) {
  const { t } = useTranslation("plugins");
  // Blank and missing parts go before the join: "Ann" with an empty email gives "Ann" without a
  // dot, and with neither the text is empty and its line is left out.
  const account = [profile?.userName, profile?.email].filter((text) => text?.trim()).join(" · ");
  // The reason of the failure goes before the general hint, unless it is empty. The retry swallows
  // its rejection because `ActionButton` ends its busy state only after `act` has resolved; a
  // rejection would leave the button loading.
  return (
    <div className={CARD}>
      <StatusIcon status="warning" />
      <div className="wrap-anywhere min-w-48 flex-1">
        <p className="font-medium">{t("authProfileSyncFailedTitle")}</p>
        <p className="text-muted-foreground">{reason || t("authProfileSyncFailedHint")}</p>
        {account && <p className="mt-1">{account}</p>}
      </div>
      <ActionButton
        variant="outline"
        size="sm"
        // The next failure takes the place of this one.
        act={() => syncPluginUserProfile({ pluginName: plugin.name, queryClient }).catch(() => {})}
      >
        {t("resyncProfileButton")}
      </ActionButton>
    </div>
  );
}

function Connected({ plugin, profile: { userName, email, avatarUrl } }: AccountProps) {
  const { t } = useTranslation("plugins");
  const [isAsking, setAsking] = useState(false);
  // Takes no notice of the value that `onOpenChange` passes, so whatever the dialog reports closes
  // it. Only the button below opens it.
  const stopAsking = () => setAsking(false);
  const expiry = formatPluginDateTime(plugin.tokenExpiresAt);
  // Spreading the name splits it by code points, so a first character made of two UTF-16 units
  // isn't cut in half. An empty name has no first element and gives no fallback.
  return (
    <div className={CARD}>
      <Avatar size="lg" src={avatarUrl} fallback={[...userName][0]?.toUpperCase()} />
      <div className="wrap-anywhere min-w-48 flex-1">
        <p className="flex flex-wrap items-center gap-2">
          <span className="font-medium">{userName}</span>
          {email && <Badge>{email}</Badge>}
          <Badge variant="success">
            <span className="size-1.5 rounded-full bg-current" />
            {t("authStatusConnected")}
          </Badge>
        </p>
        {expiry && <p className="text-muted-foreground text-xs">{t("tokenExpiresAt", { datetime: expiry })}</p>}
      </div>
      <Button variant="outline" size="sm" onClick={() => setAsking(true)}>
        {t("reauthorizeButton")}
      </Button>
      <Dialog
        open={isAsking}
        title={t("confirmReauthorizeTitle", { pluginName: plugin.displayName })}
        onOpenChange={stopAsking}
        cancelText={t("cancel")}
        onCancel={stopAsking}
        confirmText={t("confirmReauthorizeAction")}
        onConfirm={() => {
          // Closes first and doesn't wait for the new authorization, so the dialog is gone however
          // long that takes.
          stopAsking();
          void reauthorizePlugin(plugin.name, plugin.state);
        }}
      >
        {t("confirmReauthorizeDescription")}
      </Dialog>
    </div>
  );
}
