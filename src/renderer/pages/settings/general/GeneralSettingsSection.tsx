/*
 * Stacks the general settings in one column, with a rule between account security and the rest.
 * Each setting loads and saves for itself.
 */
import { AccountSecurity } from "./AccountSecurity.tsx";
import { CloseBehaviorSetting } from "./CloseBehaviorSetting.tsx";
import { LanguageSetting } from "./LanguageSetting.tsx";
import { ProfileSettings } from "./ProfileSettings.tsx";

export function GeneralSettingsSection() {
  return (
    <div className="flex flex-col gap-5">
      <AccountSecurity />
      <hr />
      <ProfileSettings />
      <LanguageSetting />
      <CloseBehaviorSetting />
    </div>
  );
}
