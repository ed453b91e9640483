/*
 * Pairs the page's English and Chinese texts, keyed by language code.
 */
import en from "#resources/i18n/more/en/schedulePage.json";
import zhCN from "#resources/i18n/more/zh-CN/schedulePage.json";

export const scheduleTexts = { en, "zh-CN": zhCN };
