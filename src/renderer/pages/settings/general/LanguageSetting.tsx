/*
 * Lets the user pick the language of the current company. While changeLanguagePreference runs, the
 * new choice is shown from pending and the field is disabled.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { type LanguagePreference, readLanguagePreference } from "../../../shell/language/languagePreference.ts";
import { useSessionScope } from "../../../shell/state/sessionScope.ts";
import { ChoiceField } from "../ChoiceField.tsx";
import { changeLanguagePreference } from "./changeLanguagePreference.ts";

/** Each company has its own. */
export function LanguageSetting() {
  const { t } = useTranslation("settings");
  const companyId = useSessionScope()?.companyId;
  /** On its way to the agent. */
  const [pending, setPending] = useState<LanguagePreference>();

  async function choose(choice: LanguagePreference): Promise<void> {
    // A choice is stored under a company, so without one it is ignored.
    if (!companyId) return;
    setPending(choice);
    await changeLanguagePreference(companyId, choice);
    // From here the value comes from storage again, so a choice that was undone shows as the
    // former one.
    setPending(undefined);
  }

  return (
    <ChoiceField<LanguagePreference>
      label={t("language")}
      names={{ "follow-system": t("followSystem"), en: t("english"), "zh-CN": t("simplifiedChinese") }}
      value={pending ?? readLanguagePreference(companyId)}
      disabled={pending !== undefined}
      onChoose={choose}
    />
  );
}
