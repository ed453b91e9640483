import { changeLanguage, currentLanguage } from "../../../i18n/i18n.ts";
import { toAgentUiLocale, updateAgentUiLocale } from "../../../shell/language/agentUiLocale.ts";
import {
  type LanguagePreference,
  readLanguagePreference,
  resolveUiLanguage,
  writeLanguagePreference,
} from "../../../shell/language/languagePreference.ts";
import { getSessionScope } from "../../../shell/state/sessionScope.ts";

/**
 * Stores a company's language and applies it to the page, whose listeners pass it on, and to the agent. If the agent
 * doesn't take it, all of that is undone. Resolves with the choice that holds then.
 */
export async function changeLanguagePreference(
  companyId: string,
  raw: LanguagePreference,
): Promise<LanguagePreference> {
  const [choiceBefore, languageBefore] = [readLanguagePreference(companyId), currentLanguage()];
  writeLanguagePreference(companyId, raw);
  try {
    const rendererLocale = await resolveUiLanguage(raw);
    await changeLanguage(rendererLocale);
    const uiLocale = toAgentUiLocale(rendererLocale);
    console.info("[language] preference.update →", { uiLocale, rendererLocale, raw });
    const outcome = await updateAgentUiLocale(uiLocale);
    if (outcome === "ok") {
      console.info("[language] preference.update ✓");
      return raw;
    }
    console.warn("[language] preference.update ✗", { outcome });
  } catch (error) {
    console.warn("[language] preference.update error", error);
  }
  writeLanguagePreference(companyId, choiceBefore);
  // Another company has its own language, which the page may have taken by now.
  if (getSessionScope()?.companyId === companyId) await changeLanguage(languageBefore);
  return choiceBefore;
}
