/*
 * Turns a task on or off through the given actions, showing the state from the task itself and
 * keeping none of its own.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Switch } from "../../ui-kit/controls/Switch.tsx";
import type { ScheduledTaskItem } from "./service/ScheduledTask.ts";
import type { TaskActions } from "./TaskActions.ts";

interface TaskSwitchProps {
  task: Pick<ScheduledTaskItem, "id" | "status">;
  actions: TaskActions;
}

export function TaskSwitch({ task: { id, status }, actions }: TaskSwitchProps) {
  const { t } = useTranslation("schedule");
  const isEnabled = status === "enabled";
  // Names what a press will do, not the present state: an enabled task reads "disable".
  const label = t(isEnabled ? "disable" : "enable");
  return (
    <Switch
      size="sm"
      title={label}
      aria-label={label}
      checked={isEnabled}
      onChange={(enabled) => actions.switchTo(id, enabled)}
    />
  );
}
