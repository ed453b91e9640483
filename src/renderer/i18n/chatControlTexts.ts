import en from "#resources/i18n/more/en/chatControls.json";
import zhCN from "#resources/i18n/more/zh-CN/chatControls.json";

/** What the "chat" namespace lacks: the scroll button, a failed reading, a failed feedback, a late model, a deleted session, and the states of the skill and model pickers. */
export const chatControlTexts = { en, "zh-CN": zhCN };
