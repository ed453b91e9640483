import en from "#resources/i18n/more/en/migration.json";
import zhCN from "#resources/i18n/more/zh-CN/migration.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";

/** What the first offer's texts don't say. No page has told its language yet, so the system's counts. */
export const migrationTexts = (locale: string) => textLookup({ en, "zh-CN": zhCN }, normalizeUiLanguage(locale));
