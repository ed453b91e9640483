/*
 * Shows a template's preview address in an embedded web admin frame that fills a large dialog,
 * with an install button below when the caller allows it. The handoff hook takes the address and
 * its state drives the frame, including which notice is given to it as a child. The dialog is open
 * for as long as it is mounted, so the parent has to remove it when onClose is called.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useWebAdminHandoffFrame } from "../../../shell/web-admin/useWebAdminHandoffFrame.ts";
import { WebAdminFrame } from "../../../shell/web-admin/WebAdminFrame.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { AccessForbiddenPage } from "../../../workbench/workspace/errorPages.tsx";

interface DashboardTemplatePreviewDialogProps {
  template: BoardTemplate;
  /**
   * Called by the cancel button, by the dialog's own ways of closing, and just before an install.
   */
  onClose(): void;
  /**
   * Without it the footer only has the cancel button.
   */
  onInstall?(template: BoardTemplate): void;
}

/** Shows the template's live page. */
export function DashboardTemplatePreviewDialog(props: DashboardTemplatePreviewDialogProps) {
  const { template, onClose, onInstall } = props;
  const { templateName, previewUrl } = template;
  const { t } = useTranslation("analysis");
  // Its `forbidden` flag tells a member without access from a template that has no preview, so
  // that each gets a fitting notice.
  const handoff = useWebAdminHandoffFrame("template-preview", previewUrl);
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup className="flex h-[85vh] max-w-[min(1440px,calc(100vw-160px))] flex-col p-0">
        <Dialog.Close className="top-4" />
        <Dialog.Title className="mb-0 shrink-0 border-b px-6 py-4 pr-14">{templateName}</Dialog.Title>
        <div className="min-h-0 flex-1">
          <WebAdminFrame
            handoff={handoff}
            title={templateName}
            loadingText={t("loadingPreview")}
            failureTitle={t("failedToLoadTemplate")}
          >
            {handoff.forbidden ? (
              <AccessForbiddenPage />
            ) : (
              <StatusPanel className="h-full" icon={<PresentationChartIcon />} title={t("noPreview")} />
            )}
          </WebAdminFrame>
        </div>
        <Dialog.Footer className="mt-0 shrink-0 border-t px-6 py-4">
          <Button variant="outline" onClick={onClose}>
            {t("cancel")}
          </Button>
          {onInstall && (
            <Button
              onClick={() => {
                // Closing comes first, so the preview is already on its way out when the parent
                // starts the install. The template is held by this closure and isn't lost with the
                // dialog.
                onClose();
                onInstall(template);
              }}
            >
              {t("install")}
            </Button>
          )}
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
