/*
 * Holds the sidebar texts in both languages and reads one by its key.
 */
import en from "#resources/i18n/more/en/sidebars.json";
import zhCN from "#resources/i18n/more/zh-CN/sidebars.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { currentLanguage } from "./i18n.ts";

export const sidebarTexts = { en, "zh-CN": zhCN };

/** For code outside any screen. */
export function sidebarText(key: keyof typeof en): string {
  // The language is read anew at each call.
  return textLookup(sidebarTexts, currentLanguage())(key);
}
