import { useIdentityReporting } from "../analytics/useIdentityReporting.ts";
import { useLaunchAnalytics } from "../analytics/useLaunchAnalytics.ts";
import { CompanySwitchAcknowledger } from "../companies/CompanySwitchAcknowledger.tsx";
import { CompanySwitchConfirmation } from "../companies/CompanySwitchConfirmation.tsx";
import { PendingSwitchConfirmation } from "../companies/PendingSwitchConfirmation.tsx";
import { useBrowserModeUiLocaleSync, useUiLanguageSync } from "../language/useUiLanguageSync.ts";
import { useShellSlots } from "../slots/shellSlots.ts";

/** The part of the runtime that the first screen doesn't wait for. */
export function BackgroundServices() {
  const { PendingNavigationReplay, NotificationsBootstrap } = useShellSlots();
  useUiLanguageSync();
  useBrowserModeUiLocaleSync();
  useIdentityReporting();
  useLaunchAnalytics();
  return (
    <>
      {PendingNavigationReplay && <PendingNavigationReplay />}
      {NotificationsBootstrap && <NotificationsBootstrap />}
      <CompanySwitchAcknowledger />
      <CompanySwitchConfirmation />
      <PendingSwitchConfirmation />
    </>
  );
}
