/*
 * Loads the member's profile in the current company for the avatar and display name fields. Either
 * field saves through change, which sends one property and puts the whole profile that comes back
 * into the reading.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { type SessionScope, useSessionScope } from "../../../shell/state/sessionScope.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { useReading } from "../useReading.ts";
import { AvatarSetting } from "./AvatarSetting.tsx";
import { DisplayNameSetting } from "./DisplayNameSetting.tsx";
import { changeMemberProfile, type ProfileChange, readMemberProfile } from "./memberProfile.ts";

export function ProfileSettings() {
  const scope = useSessionScope();
  // The key remounts everything for another company, so no half-typed name is carried over.
  return scope && <ProfileInCompany key={scope.companyId} scope={scope} />;
}

function ProfileInCompany({ scope }: { scope: SessionScope }) {
  const { t } = useTranslation("settings");
  const { value: profile, status, retry, update } = useReading(["member-profile"], () => readMemberProfile(scope));
  if (status === "failed") return <FailedState title={t("failedToLoadPleaseTryAgain")} onRetry={retry} />;

  // If the service refuses, update isn't reached and the rejection goes to the field that asked.
  const change = async (wanted: ProfileChange) => update(await changeMemberProfile(scope, wanted));
  return (
    <>
      <AvatarSetting profile={profile} onSave={(avatarUrl) => change({ avatarUrl })} />
      <DisplayNameSetting profile={profile} onSave={(displayName) => change({ displayName })} />
    </>
  );
}
