/*
 * Asks in a message box, in the user's language, whether to follow a sign-in link, and resolves to
 * true only for the sign-in button.
 */
import type { Dialogs } from "@korvane/shell";
import en from "#resources/i18n/more/en/signInLink.json";
import zhCN from "#resources/i18n/more/zh-CN/signInLink.json";
import type { UiLanguage } from "#shared/uiLanguage.ts";

const TEXTS = { en, "zh-CN": zhCN };
const SIGN_IN = 1;

export async function confirmSignInLink(dialogs: Dialogs, language: UiLanguage): Promise<boolean> {
  const { title, message, detail, cancel, signIn } = TEXTS[language];
  const buttons = [cancel, signIn];
  // Cancel is both the default and the cancel button, so signing in takes a deliberate choice.
  const answer = await dialogs.message({ type: "warning", title, message, detail, buttons, defaultId: 0, cancelId: 0 });
  return answer.button === SIGN_IN;
}
