/*
 * Maps language codes to the app shell's extra texts.
 */
import en from "#resources/i18n/more/en/appShell.json";
import zhCN from "#resources/i18n/more/zh-CN/appShell.json";

export const appShellTexts = { en, "zh-CN": zhCN };
