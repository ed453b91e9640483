/*
 * Offers running, editing and deleting a task from a three-dot button. It does none of this
 * itself: each item calls the actions it was given, and the page reacts by opening the panel, the
 * editor or the confirmation.
 */
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Spinner } from "../../ui-kit/brand/Spinner.tsx";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui-kit/overlays/DropdownMenu.tsx";
import { useIsWatched } from "./detail/runWatch.ts";
import type { ScheduledTaskItem } from "./service/ScheduledTask.ts";
import type { TaskActions } from "./TaskActions.ts";

/**
 * The name is needed beside the id because the whole task is handed to askToDelete, whose dialog
 * names it.
 */
interface TaskMenuProps {
  task: Pick<ScheduledTaskItem, "id" | "name">;
  actions: TaskActions;
}

export function TaskMenu({ task, actions }: TaskMenuProps) {
  const { t } = useTranslation("schedule");
  // True while a run of this task is being followed. The run item then gives way to a disabled one
  // with a spinner, so the menu can't start a second run meanwhile; editing and deleting stay
  // available.
  const isWatched = useIsWatched(task.id);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<IconButton label={t("moreActions")} className="data-popup-open:bg-gray-100" />}>
        <DotsThreeIcon size={18} weight="bold" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-max">
        {isWatched ? (
          <DropdownMenuItem disabled>
            <Spinner size={14} />
            {t("running")}
          </DropdownMenuItem>
        ) : (
          <DropdownMenuItem onClick={() => actions.runNow(task.id)}>
            <PlayIcon />
            {t("runNow")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onClick={() => actions.edit(task.id)}>
          <PencilSimpleIcon />
          {t("editScheduledTask")}
        </DropdownMenuItem>
        <DropdownMenuItem variant="destructive" className="text-destructive" onClick={() => actions.askToDelete(task)}>
          <TrashIcon />
          {t("deleteScheduledTask")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
