/*
 * Asks in message boxes what closing the main window should do, and explains why it stays open
 * when there is no tray. A stored choice answers without a box, and a ticked checkbox stores the
 * new one. Failures of the database or of a box are logged and not passed on.
 */
import type { Database } from "@korvane/db";
import type { Shell } from "@korvane/shell";
import { mainNotificationTexts } from "#shared/i18n/mainTexts.ts";
import type { CloseBehavior } from "#shared/localData/closeBehavior.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { readCloseBehavior, writeCloseBehavior } from "../../storage/closeBehavior.ts";
import type { CloseAnswer } from "./WindowManager.ts";

export interface CloseDialogParts {
  shell: Shell;
  database: Database;
  /**
   * A function, so that each box is shown in the language of the moment.
   */
  getLanguage(): UiLanguage;
  log: Logger;
}

/**
 * Indexed by button, in the order of the box's buttons. Cancel is 2 and has no entry, which
 * becomes "keep-open" and is never remembered, even with the checkbox ticked.
 */
const ANSWER_BY_BUTTON = ["hide", "quit"] as const;

/** What closing the window should do: the remembered choice, or else the user's. When neither can be had, hide. */
export async function askCloseQuestion(parts: CloseDialogParts, isStillWanted: () => boolean): Promise<CloseAnswer> {
  const texts = mainNotificationTexts[parts.getLanguage()];
  try {
    const remembered = readCloseBehavior(parts.database);
    if (remembered !== "ask") return remembered;

    const { button, checked } = await parts.shell.dialogs.message({
      type: "info",
      title: texts.closeToTrayTitle,
      message: texts.closeToTrayMessage,
      buttons: [texts.closeToTrayHide, texts.closeToTrayQuit, texts.closeToTrayCancel],
      checkbox: texts.closeToTrayRemember,
      defaultId: 0,
      cancelId: 2,
    });
    const answer = ANSWER_BY_BUTTON[button];
    if (answer && checked && isStillWanted()) remember(answer, parts);
    return answer ?? "keep-open";
  } catch (error) {
    // Hiding still depends on the tray: the window manager checks for one before it acts on this
    // answer.
    parts.log.warn("[window] failed to ask the close question", error);
    return "hide";
  }
}

/**
 * Catches its own errors. Otherwise a failed save would land in the caller's catch and turn a
 * chosen "quit" into "hide".
 */
function remember(behavior: CloseBehavior, { database, log }: CloseDialogParts): void {
  try {
    // The box blocks nothing, so the user may have chosen in the settings meanwhile.
    if (readCloseBehavior(database) === "ask") writeCloseBehavior(database, behavior);
  } catch (error) {
    log.warn("[window] failed to save close preference", error);
  }
}

/** Says why the window stays open, and offers to quit instead. */
export async function explainTrayUnavailable({ shell, getLanguage, log }: CloseDialogParts): Promise<void> {
  const texts = mainNotificationTexts[getLanguage()];
  try {
    const { button } = await shell.dialogs.message({
      type: "warning",
      title: texts.trayUnavailableTitle,
      message: texts.trayUnavailableMessage,
      buttons: [texts.trayUnavailableKeep, texts.trayUnavailableQuit],
      defaultId: 0,
      cancelId: 0,
    });
    if (button === 1) shell.app.quit();
  } catch (error) {
    log.warn("[window] failed to explain the missing tray", error);
  }
}
