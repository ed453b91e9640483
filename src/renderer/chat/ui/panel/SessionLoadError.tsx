import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { summarizeErrorCauses } from "./summarizeErrorCauses.ts";

export function SessionLoadError({ error, onReload }: { error: unknown; onReload(): void }) {
  const { t } = useTranslation("chat");
  const { summary, causes } = summarizeErrorCauses(error);
  return (
    <StatusPanel
      role="alert"
      className="h-full"
      icon={<WarningCircleIcon className="text-destructive" />}
      title={t("chat.sessionLoadError.title")}
      description={
        <>
          {t("chat.sessionLoadError.description")}
          {summary && (
            <code title={causes.join(" ← ")} className="mt-3 block rounded-md bg-gray-50 px-3 py-2 font-mono text-xs">
              {summary}
            </code>
          )}
        </>
      }
    >
      <Button variant="outline" size="sm" onClick={() => onReload()}>
        {t("chat.sessionLoadError.reload")}
      </Button>
    </StatusPanel>
  );
}
