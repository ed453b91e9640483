import type { Shell } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import { errorName } from "#shared/errorName.ts";
import { mainCommonTexts } from "#shared/i18n/mainTexts.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { normalizeUiLanguage } from "#shared/uiLanguage.ts";
import type { ChosenProfile } from "../app/bootstrap/recoveryProfile.ts";
import { cancelStagedImport } from "./replaceProfile.ts";

interface NoticeParts {
  shell: Pick<Shell, "app" | "dialogs" | "desktop">;
  log: Logger;
}

const CANCEL_IMPORT = 1;
const OPEN_FAILED_IMPORT = 2;
const OPEN_PRIMARY_DATA = 0;

/** A staged import could not be committed at this start. It is tried again at the next, unless the user gives it up. */
export async function showPendingImportNotice(
  commitError: unknown,
  { shell, log }: NoticeParts,
  userDataDir: string,
): Promise<void> {
  const texts = textsOf(shell);
  try {
    const { button } = await shell.dialogs.message({
      type: "warning",
      title: texts.migrationPendingTitle,
      message: texts.migrationPendingMessage,
      detail: texts.migrationPendingDetail,
      buttons: [
        texts.migrationContinueUsingCurrentData,
        texts.migrationCancelPendingImport,
        texts.migrationOpenDataDirectory,
      ],
      defaultId: 0,
      cancelId: 0,
    });
    if (button === CANCEL_IMPORT) await cancelStagedImport({ userDataDir });
    if (button !== OPEN_FAILED_IMPORT) return;
    const refusal = await shell.desktop.openPath(userDataDir);
    if (refusal) log.warn("[data-transfer] failed to open data directory", { errorMessage: refusal });
  } catch (error) {
    log.warn("[data-transfer] failed to show pending import notice", {
      commitError: errorMessage(commitError),
      noticeError: errorMessage(error),
    });
  }
}

/** Says why the application looks new, and where the user's data is. Only on the recovery profile. */
export async function showRecoveryProfileNotice(
  { onRecoveryProfile, primaryUserDataDir }: ChosenProfile,
  { shell, log }: NoticeParts,
): Promise<void> {
  if (!onRecoveryProfile) return;
  const texts = textsOf(shell);
  try {
    const { button } = await shell.dialogs.message({
      type: "warning",
      title: texts.migrationRecoveryTitle,
      message: texts.migrationRecoveryMessage,
      detail: texts.migrationRecoveryDetail,
      buttons: [texts.migrationOpenDataDirectory, texts.migrationContinueUsingRecoveryProfile],
      defaultId: 1,
      cancelId: 1,
    });
    if (button !== OPEN_PRIMARY_DATA) return;
    const refusal = await shell.desktop.openPath(primaryUserDataDir);
    if (refusal) log.warn("[data-transfer] failed to open original data directory", { errorMessage: refusal });
  } catch (error) {
    log.warn("[data-transfer] failed to show recovery notice", { errorType: errorName(error) });
  }
}

/** No page has told its language yet. */
const textsOf = ({ app }: NoticeParts["shell"]) => mainCommonTexts[normalizeUiLanguage(app.locale())];
