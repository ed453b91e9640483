import { LANGUAGE_KEY_PREFIX } from "#shared/dataTransfer/RendererPreferences.ts";
import { normalizeUiLanguage, SUPPORTED_UI_LANGUAGES, type UiLanguage } from "#shared/uiLanguage.ts";

/** Chosen for each company, and kept through a logout. */
export type LanguagePreference = UiLanguage | "follow-system";

export function readLanguagePreference(companyId: string | null | undefined): LanguagePreference {
  if (!companyId) return "follow-system";
  // An earlier version stored Chinese under this name.
  if (localStorage.getItem(languagePreferenceKey(companyId)) === "zh-Hans") writeLanguagePreference(companyId, "zh-CN");
  const stored = localStorage.getItem(languagePreferenceKey(companyId));
  return isSupportedUiLanguage(stored) ? stored : "follow-system";
}

export function writeLanguagePreference(companyId: string, preference: LanguagePreference): void {
  if (preference === "follow-system") localStorage.removeItem(languagePreferenceKey(companyId));
  else localStorage.setItem(languagePreferenceKey(companyId), preference);
}

export function isSupportedUiLanguage(value: unknown): value is UiLanguage {
  return SUPPORTED_UI_LANGUAGES.some((language) => language === value);
}

/** Asks the main process for the system's language only when the choice is to follow it. */
export async function resolveUiLanguage(preference: LanguagePreference): Promise<UiLanguage> {
  return preference === "follow-system" ? normalizeUiLanguage(await window.systemAPI.getLocale()) : preference;
}

function languagePreferenceKey(companyId: string): string {
  return LANGUAGE_KEY_PREFIX + companyId;
}
