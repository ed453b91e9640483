import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { BroomIcon } from "@phosphor-icons/react/Broom";
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { getErrorMessageText } from "../../shell/getErrorMessageText.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { type DirectBrowserProps, OpenDirectBrowserButton } from "./OpenDirectBrowserButton.tsx";

/** What the system says of a folder that a process still holds. */
const PROFILE_BUSY = /\b(EBUSY|EPERM|ENOTEMPTY)\b/;

/** Opens the standard browser, and clears its cache. */
export function DirectBrowserControl(props: DirectBrowserProps) {
  const { t } = useTranslation("browser");
  const [isAsking, setIsAsking] = useState(false);
  const [isClearing, setIsClearing] = useState(false);

  async function clear() {
    setIsClearing(true);
    try {
      await window.browserModeAPI.clearProfile(DIRECT_RUNTIME_KEY);
      toast.success(t("cacheCleared"));
      setIsAsking(false);
    } catch (error) {
      const message = getErrorMessageText(error);
      toast.error(PROFILE_BUSY.test(message) ? t("directBrowserStillClosing") : message || t("clearCacheFailedRetry"));
    } finally {
      setIsClearing(false);
    }
  }

  return (
    <div className="flex">
      <OpenDirectBrowserButton {...props} variant="outline" className="rounded-r-none focus-visible:z-10" />
      <IconButton
        label={t("clearDirectBrowserCache")}
        tooltipPlacement="bottom"
        variant="outline"
        className="-ml-px size-9 rounded-l-none"
        disabled={props.status !== "idle"}
        onClick={() => setIsAsking(true)}
      >
        <BroomIcon size={16} />
      </IconButton>
      <Dialog
        variant="warning"
        open={isAsking}
        onOpenChange={setIsAsking}
        title={t("confirmClearDirectBrowserCache")}
        cancelText={t("cancel")}
        cancelVariant="secondary"
        onCancel={() => setIsAsking(false)}
        confirmText={t(isClearing ? "clearingCache" : "confirmClearCache")}
        confirmDisabled={isClearing}
        onConfirm={clear}
      >
        {t("clearDirectBrowserCacheDescription")}
      </Dialog>
    </div>
  );
}
