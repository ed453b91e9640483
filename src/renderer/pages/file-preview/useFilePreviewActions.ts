import { openWithSystem } from "../../files/openWithSystem.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { runPreviewAction } from "./runPreviewAction.ts";

/** None of them rejects. `onAction` comes first: a menu closes itself there. */
export function useFilePreviewActions(path: string, onAction?: () => void) {
  const { t } = useTranslation("common");
  const action = (operation: () => Promise<unknown>, successText?: string) => () => {
    onAction?.();
    return runPreviewAction(operation, successText);
  };
  return {
    copyImage: action(() => window.filePreviewAPI.copyImage(path), t("filePreviewImageCopied")),
    saveAs: action(() => window.filePreviewAPI.saveAs(path), t("filePreviewFileSaved")),
    showInFolder: action(() => window.desktopAPI.shell.showItemInFolder(path)),
    /** A folder opens in the file manager. */
    openExternally: action(() => openWithSystem(path)),
  };
}
