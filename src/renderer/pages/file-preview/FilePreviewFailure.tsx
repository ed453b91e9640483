import { useTranslation } from "../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "./FilePreviewErrorState.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";

/** The usual form of a failure: why, and both ways to the file outside. */
export function FilePreviewFailure({ path, message }: { path: string; message?: string }) {
  const { t } = useTranslation("common");
  const { showInFolder, openExternally } = useFilePreviewActions(path);
  return (
    <FilePreviewErrorState
      title={t("filePreviewFailed")}
      description={message}
      secondaryAction={{ label: t("showInFolder"), onClick: showInFolder }}
      primaryAction={{ label: t("openExternally"), onClick: openExternally }}
    />
  );
}
