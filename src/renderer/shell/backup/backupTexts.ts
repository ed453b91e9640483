/*
 * Maps language codes to the backup texts, inside and outside components.
 */
import en from "#resources/i18n/more/en/backup.json";
import zhCN from "#resources/i18n/more/zh-CN/backup.json";

export const backupTexts = { en, "zh-CN": zhCN };
