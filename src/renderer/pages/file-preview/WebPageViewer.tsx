import { loadable } from "@korvane/shell/page";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { FileFrame } from "./FileFrame.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import type { ViewerProps } from "./ViewerProps.ts";

/** Never `allow-same-origin`: the file's scripts could then read every file of the user. */
const SANDBOX = "allow-scripts allow-forms allow-popups";

export function WebPageViewer({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  const { openExternally } = useFilePreviewActions(stat.resolvedPath);
  return (
    <FileFrame
      stat={stat}
      aside={
        <Button size="sm" variant="ghost" title={t("openExternally")} onClick={openExternally}>
          <ArrowSquareOutIcon aria-hidden size={16} />
          {t("openExternally")}
        </Button>
      }
    >
      <iframe title={stat.fileName} src={loadable(stat.previewUrl)} sandbox={SANDBOX} className="block size-full" />
    </FileFrame>
  );
}
