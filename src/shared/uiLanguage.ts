export const SUPPORTED_UI_LANGUAGES = ["en", "zh-CN"] as const;
export type UiLanguage = (typeof SUPPORTED_UI_LANGUAGES)[number];

export const DEFAULT_LANGUAGE: UiLanguage = "en";

/** Every Chinese locale reads Simplified Chinese; all others, and none, read English. */
export function normalizeUiLanguage(locale: string | null | undefined): UiLanguage {
  return locale?.toLowerCase().startsWith("zh") ? "zh-CN" : "en";
}
