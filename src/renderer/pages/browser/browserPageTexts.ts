import en from "#resources/i18n/more/en/browserPage.json";
import zhCN from "#resources/i18n/more/zh-CN/browserPage.json";

export const browserPageTexts = { en, "zh-CN": zhCN };
