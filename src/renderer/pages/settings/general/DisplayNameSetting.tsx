/*
 * Lets the user edit a display name, which is saved on blur or Enter. Typed text goes through
 * useSavedText, whose commit hands it to save. That trims and checks it, calls onSave only if the
 * name has changed, and answers with the text the field is to show.
 */
import { type ChangeEvent, useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Field, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useSavedText } from "../useSavedText.ts";
import type { MemberProfile } from "./memberProfile.ts";

const SHORTEST_NAME = 2;
const LONGEST_NAME = 30;

interface DisplayNameSettingProps {
  profile: MemberProfile | undefined;
  onSave(name: string): Promise<void>;
}

export function DisplayNameSetting({ profile, onSave }: DisplayNameSettingProps) {
  const { t } = useTranslation("settings");
  const id = useId();
  const [isSaving, setSaving] = useState(false);
  const savedName = profile?.displayName ?? "";
  const { text, type, commit } = useSavedText("display-name", savedName, save);

  // Resolves with the name that holds afterwards. A bad or refused name gives savedName back
  // instead of rejecting.
  async function save(text: string): Promise<string> {
    const name = text.trim();
    // Measured after trimming: " A  " counts as 1 and is turned down, while "  An  " counts as 2
    // and is sent as "An".
    if (name.length < SHORTEST_NAME || name.length > LONGEST_NAME) {
      toast.error(t("displayNameMustBeBetween2And30Characters"));
      return savedName;
    }
    if (name === savedName) return savedName;
    setSaving(true);
    try {
      await onSave(name);
      return name;
    } catch (error) {
      console.warn("[display-name] save failed", error);
      toast.error(t("failedToSaveDisplayNamePleaseTryAgain"));
      return savedName;
    } finally {
      // The input is disabled during a save, so this has to run after a failure as well.
      setSaving(false);
    }
  }

  function onChange({ target }: ChangeEvent<HTMLInputElement>): void {
    type(target.value);
    // maxLength stops typing at 30, so the notice hangs on reaching exactly 30, which is still a
    // valid length.
    if (target.value.length === LONGEST_NAME) toast.error(t("characterLimitReached3030"));
  }

  return (
    <Field>
      <FieldLabel htmlFor={id}>{t("displayName")}</FieldLabel>
      <Input
        id={id}
        maxLength={LONGEST_NAME}
        value={text}
        disabled={!profile || isSaving}
        onChange={onChange}
        onBlur={commit}
        onKeyDown={({ key }) => key === "Enter" && commit()}
      />
    </Field>
  );
}
