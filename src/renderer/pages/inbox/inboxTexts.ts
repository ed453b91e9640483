/*
 * Gathers the page's additional texts by language for `useTexts`.
 */
import en from "#resources/i18n/more/en/inboxPage.json";
import zhCN from "#resources/i18n/more/zh-CN/inboxPage.json";

export const inboxTexts = { en, "zh-CN": zhCN };
