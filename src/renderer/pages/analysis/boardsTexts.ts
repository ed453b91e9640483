/*
 * Pairs the board texts of both languages, keyed by locale.
 */
import en from "#resources/i18n/more/en/boards.json";
import zhCN from "#resources/i18n/more/zh-CN/boards.json";

export const boardsTexts = { en, "zh-CN": zhCN };
