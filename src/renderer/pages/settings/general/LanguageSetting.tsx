import { useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { type LanguagePreference, readLanguagePreference } from "../../../shell/language/languagePreference.ts";
import { useSessionScope } from "../../../shell/state/sessionScope.ts";
import { Field, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { changeLanguagePreference } from "./changeLanguagePreference.ts";

/** A company's own. */
export function LanguageSetting() {
  const { t } = useTranslation("settings");
  const id = useId();
  const companyId = useSessionScope()?.companyId;
  /** On its way to the agent. */
  const [pending, setPending] = useState<LanguagePreference>();
  const options = [
    { value: "follow-system", label: t("followSystem") },
    { value: "en", label: t("english") },
    { value: "zh-CN", label: t("simplifiedChinese") },
  ] satisfies { value: LanguagePreference; label: string }[];

  async function choose(value: string | null): Promise<void> {
    const choice = options.find((option) => option.value === value)?.value;
    if (!choice || !companyId) return;
    setPending(choice);
    await changeLanguagePreference(companyId, choice);
    setPending(undefined);
  }

  return (
    <Field>
      <FieldLabel htmlFor={id}>{t("language")}</FieldLabel>
      <Select
        id={id}
        options={options}
        value={pending ?? readLanguagePreference(companyId)}
        disabled={pending !== undefined}
        onChange={choose}
      />
    </Field>
  );
}
