import en from "#resources/i18n/more/en/sessionList.json";
import zhCN from "#resources/i18n/more/zh-CN/sessionList.json";

export const sessionListTexts = { en, "zh-CN": zhCN };
