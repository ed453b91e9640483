import en from "#resources/i18n/more/en/chatControls.json";
import zhCN from "#resources/i18n/more/zh-CN/chatControls.json";

/** What the "chat" namespace lacks, mostly for what fails or comes late. */
export const chatControlTexts = { en, "zh-CN": zhCN };
