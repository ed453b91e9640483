/*
 * Draws a warning strip with a button that asks for the session to be read again. It keeps no
 * state: the owner decides when it is drawn, and says through isReading that a read is running,
 * which the button shows as loading.
 */
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusIcon } from "../../../ui-kit/feedback/StatusIcon.tsx";

/** Stands above a thread that may lack its latest messages. */
export function RereadError({ isReading, onReload }: { isReading: boolean; onReload(): void }) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  return (
    <div role="alert" className="flex shrink-0 items-center gap-2 bg-warning-tint py-1.5 pr-1.5 pl-3 text-sm">
      <StatusIcon status="warning" size={16} />
      <span className="min-w-0 flex-1 text-warning">{texts("latestMessagesMissing")}</span>
      <Button size="sm" variant="outline" loading={isReading} onClick={() => onReload()}>
        {t("chat.sessionLoadError.reload")}
      </Button>
    </div>
  );
}
