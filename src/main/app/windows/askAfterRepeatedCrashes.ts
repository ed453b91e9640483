import type { Dialogs } from "@korvane/shell";
import en from "#resources/i18n/more/en/windowCrashes.json";
import zhCN from "#resources/i18n/more/zh-CN/windowCrashes.json";
import type { Logger } from "#shared/logging/Logger.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";

const TEXTS = { en, "zh-CN": zhCN };
const TRY_AGAIN = 0;

/** Whether to load the window once more. No, where not even a box can be shown: nothing should run on unseen. */
export async function askAfterRepeatedCrashes(dialogs: Dialogs, language: UiLanguage, log: Logger): Promise<boolean> {
  const { title, message, detail, tryAgain, quit } = TEXTS[language];
  log.error("[window] the main window keeps crashing");
  try {
    const buttons = [tryAgain, quit];
    const { button } = await dialogs.message({ type: "error", title, message, detail, buttons, cancelId: TRY_AGAIN });
    return button === TRY_AGAIN;
  } catch (error) {
    log.warn("[window] failed to tell of the crashes", error);
    return false;
  }
}
