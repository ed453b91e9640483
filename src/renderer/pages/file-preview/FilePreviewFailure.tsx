import type { UnreadableReason } from "#shared/files/unreadable.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { FilePreviewErrorState } from "./FilePreviewErrorState.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import { useFilePreviewTexts } from "./useFilePreviewTexts.ts";

interface FilePreviewFailureProps {
  path: string;
  reason?: UnreadableReason;
  /** In place of a reason: what somebody else has said. */
  message?: string;
}

/** The usual form of a failure: why, and both ways to the file outside. */
export function FilePreviewFailure({ path, reason, message }: FilePreviewFailureProps) {
  const { t } = useTranslation("common");
  const reasonText = useFilePreviewTexts();
  const { showInFolder, openExternally } = useFilePreviewActions(path);
  return (
    <FilePreviewErrorState
      title={t("filePreviewFailed")}
      description={reason ? reasonText(reason) : message}
      secondaryAction={{ label: t("showInFolder"), onClick: showInFolder }}
      primaryAction={{ label: t("openExternally"), onClick: openExternally }}
    />
  );
}
