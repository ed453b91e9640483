import en from "#resources/i18n/more/en/updateDialogs.json";
import zhCN from "#resources/i18n/more/zh-CN/updateDialogs.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";

/** The texts of the main process's own update dialogs, which follow the system's language. */
export const updateDialogTexts = (locale: string) => textLookup({ en, "zh-CN": zhCN }, normalizeUiLanguage(locale));
