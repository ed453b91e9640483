/*
 * Shows how far the agent has come as a small pill with a count, and the full list of steps in a
 * tooltip. One step is chosen as the current one and gives the pill both its icon and its number.
 * Without steps nothing is drawn.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CircleIcon } from "@phosphor-icons/react/Circle";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { POPUP_CARD } from "../../../ui-kit/overlays/popupCard.ts";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import type { TaskStepItem } from "../../runtime/session/useVisibleTaskSteps.ts";

/** A pill that names the step the agent is at. All steps show under the pointer, or with the focus. */
export function TaskStepsBar({ taskSteps }: { taskSteps: readonly TaskStepItem[] }) {
  const { t } = useTranslation("chat");
  const firstThatIs = (status: TaskStepItem["status"]) => taskSteps.find((step) => step.status === status);
  // A running step goes first, then the first pending one, and when neither is left the last step.
  // With two completed and two pending steps the third is chosen, and the pill counts 3 of 4; once
  // all are completed it counts 4 of 4.
  const current = firstThatIs("running") ?? firstThatIs("pending") ?? taskSteps.at(-1);
  if (!current) return null;

  const steps = (
    <ol>
      {taskSteps.map(({ id, label, status }) => (
        <li key={id} className={cn("flex gap-2 py-1", status === "running" ? "font-medium" : "text-muted-foreground")}>
          <span className="grid h-5 shrink-0 place-items-center">
            <TaskStepStatusIcon status={status} />
          </span>
          <span className="wrap-anywhere min-w-0">{label}</span>
        </li>
      ))}
    </ol>
  );
  // The pill is a button only so that it can take the focus, which opens the list for the
  // keyboard. It does nothing on a click, and closeOnClick keeps the list open then.
  return (
    <div className="flex shrink-0 justify-center pb-2">
      <Tooltip
        content={steps}
        closeOnClick={false}
        popupClassName={cn(POPUP_CARD, "max-h-72 w-85 overflow-y-auto px-3 py-2 text-sm")}
      >
        <button
          type="button"
          className="focus-ring inline-flex h-7 cursor-default items-center gap-1.5 rounded-full bg-background px-3 font-medium text-xs shadow-xs"
        >
          <TaskStepStatusIcon status={current.status} />
          {t("context.todoProgress", { current: taskSteps.indexOf(current) + 1, total: taskSteps.length })}
        </button>
      </Tooltip>
    </div>
  );
}

function TaskStepStatusIcon({ status }: Pick<TaskStepItem, "status">) {
  if (status === "running") return <Spinner size={14} className="text-primary" />;
  if (status === "completed") return <CheckIcon size={14} weight="bold" className="text-success" />;
  // Pending steps end here, as does any status without an icon of its own.
  return <CircleIcon size={14} className="text-gray-500" />;
}
