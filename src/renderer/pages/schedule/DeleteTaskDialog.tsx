/*
 * Asks for confirmation before a scheduled task is deleted. It is open for as long as it is
 * mounted, so the parent shows and hides it by rendering it or not, and learns through onClose
 * when to stop.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import type { ScheduledTaskItem } from "./service/ScheduledTask.ts";
import { useDeleteTask } from "./service/scheduleMutations.ts";

interface DeleteTaskDialogProps {
  task: Pick<ScheduledTaskItem, "id" | "name">;
  onClose(): void;
}

export function DeleteTaskDialog({ task: { id, name }, onClose }: DeleteTaskDialogProps) {
  const { t } = useTranslation("schedule");
  // Closing hangs on success alone: after a failed deletion the dialog stays, and the button can
  // be pressed again. Cancel stays usable while the deletion is pending.
  const deletion = useDeleteTask();
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup className="max-w-90">
        <Dialog.Title>{t("deleteScheduledTask")}</Dialog.Title>
        <Dialog.Description>{t("deleteScheduledTaskConfirmDescription", { taskName: name })}</Dialog.Description>
        <Dialog.Footer>
          <Button variant="outline" onClick={onClose}>
            {t("cancel")}
          </Button>
          <Button
            variant="destructive"
            loading={deletion.isPending}
            onClick={() => deletion.mutate(id, { onSuccess: onClose })}
          >
            {t(deletion.isPending ? "deleting" : "delete")}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
