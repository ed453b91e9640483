import { ArrowLeftIcon } from "@phosphor-icons/react/ArrowLeft";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { scheduleTexts } from "../scheduleTexts.ts";
import { useTaskTemplates } from "../service/scheduleQueries.ts";
import type { TaskTemplate } from "../service/scheduleService.ts";

interface TaskTemplatePickerProps {
  onBack(): void;
  onChoose(template: TaskTemplate): void;
  onCancel(): void;
}

export function TaskTemplatePicker({ onBack, onChoose, onCancel }: TaskTemplatePickerProps) {
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  return (
    <div className="flex flex-col p-6">
      <div className="mb-4 flex items-center gap-2">
        <IconButton label={texts("back")} onClick={onBack}>
          <ArrowLeftIcon size={18} />
        </IconButton>
        <h2 className="font-semibold text-base">{t("selectTemplate")}</h2>
      </div>
      <div className="-mx-1 max-h-110 overflow-y-auto p-1 text-sm">
        <TemplateCards onChoose={onChoose} />
      </div>
      <Dialog.Footer>
        <Button variant="outline" onClick={onCancel}>
          {t("cancel")}
        </Button>
      </Dialog.Footer>
    </div>
  );
}

function TemplateCards({ onChoose }: Pick<TaskTemplatePickerProps, "onChoose">) {
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const { data, isError, isFetching, refetch } = useTaskTemplates();
  if (!data && isError) {
    return <FailedState title={texts("templatesLoadFailed")} isRetrying={isFetching} onRetry={refetch} />;
  }
  if (!data) return <LoadingState text={t("loading")} />;
  if (data.length === 0) return <p className="py-8 text-center text-muted-foreground">{texts("noTemplates")}</p>;
  return (
    <div className="grid grid-cols-2 gap-3">
      {data.map((template) => (
        <button
          key={template.id}
          type="button"
          onClick={() => onChoose(template)}
          className="focus-ring flex flex-col gap-1 rounded-lg border border-border p-4 text-left hover:border-gray-300 hover:bg-gray-50"
        >
          <span className="wrap-anywhere font-semibold">{template.name}</span>
          <span className="wrap-anywhere text-muted-foreground">{template.description}</span>
        </button>
      ))}
    </div>
  );
}
