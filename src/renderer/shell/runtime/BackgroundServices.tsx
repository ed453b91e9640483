/*
 * Runs the work that can wait until the session is known, and draws the dialogs and notices that
 * belong to it. Hooks keep language, analytics and tool presentation in step, while two effects
 * own the subscriptions and return their stop functions. Visible parts come partly from the shell
 * slots, so the shell doesn't import them here.
 */
import { Suspense, useEffect } from "react";
import { startAdminChatRelay } from "../admin-relays/startAdminChatRelay.ts";
import { startAdminMenuRelay } from "../admin-relays/startAdminMenuRelay.ts";
import { useIdentityReporting } from "../analytics/useIdentityReporting.ts";
import { useLaunchAnalytics } from "../analytics/useLaunchAnalytics.ts";
import { useToolPresentationSync } from "../chat-environment/useToolPresentationSync.ts";
import { CompanySwitchAcknowledger } from "../companies/CompanySwitchAcknowledger.tsx";
import { CompanySwitchConfirmation } from "../companies/CompanySwitchConfirmation.tsx";
import { PendingSwitchConfirmation } from "../companies/PendingSwitchConfirmation.tsx";
import { startInboxNotificationSync } from "../inbox/startInboxNotificationSync.ts";
import { useBrowserModeUiLocaleSync, useUiLanguageSync } from "../language/useUiLanguageSync.ts";
import { followPluginEvents } from "../plugins/followPluginEvents.ts";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useReadyScope } from "../state/sessionScope.ts";
import { stopAll } from "../stopAll.ts";

/** The part of the runtime that the first screen doesn't wait for. */
export function BackgroundServices() {
  // The last three slots may be empty and are checked before drawing. `PendingNavigationReplay` is
  // drawn without a check, so it has to be filled.
  const { PendingNavigationReplay, NotificationsBootstrap, FeedbackPanel, BrowserNotices } = useShellSlots();
  const readyScope = useReadyScope();
  useUiLanguageSync();
  useBrowserModeUiLocaleSync();
  useIdentityReporting();
  useLaunchAnalytics();
  useToolPresentationSync();
  // Tied to the mount, not to a company: a company switch doesn't restart these.
  useEffect(() => stopAll(startAdminChatRelay(), startAdminMenuRelay(), followPluginEvents()), []);
  // A new scope first stops the sync of the old one, then starts its own. With no ready scope, no
  // sync runs.
  useEffect(() => (readyScope ? startInboxNotificationSync(readyScope) : undefined), [readyScope]);
  return (
    <>
      <PendingNavigationReplay />
      <Suspense>
        {NotificationsBootstrap && <NotificationsBootstrap />}
        {FeedbackPanel && <FeedbackPanel />}
        {BrowserNotices && <BrowserNotices />}
      </Suspense>
      <CompanySwitchAcknowledger />
      <CompanySwitchConfirmation />
      <PendingSwitchConfirmation />
    </>
  );
}
