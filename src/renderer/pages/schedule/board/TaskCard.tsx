/*
 * Draws one task on the board: its name, its switch, up to three lines of description and its
 * timing in words. The whole card opens the task, while the areas marked as card tools keep their
 * clicks to themselves. The card also carries the task's id in the page, by which the schedule
 * page knows that a press landed on a task.
 */
import { describeCron } from "@korvane/protocol";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { memo, useRef } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { TruncatedTextWithTooltip } from "../../../ui-kit/display/TruncatedTextWithTooltip.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { useIsCut } from "../../../ui-kit/useIsCut.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import type { TaskActions } from "../TaskActions.ts";
import { TaskMenu } from "../TaskMenu.tsx";
import { TaskSwitch } from "../TaskSwitch.tsx";

/**
 * Three lines of the description at leading-5, which is 20 px each. It has to change together with
 * that class and line-clamp-3, or the tooltip would appear for the wrong texts.
 */
const THREE_LINES_PX = 60;

/**
 * Drawn again only when the task or the actions object is a new one, or its own hooks change.
 */
export const TaskCard = memo(function TaskCard({ task, actions }: { task: ScheduledTaskItem; actions: TaskActions }) {
  const { t } = useTranslation("schedule");
  const { id, name, cron, status } = task;
  const description = task.description ?? "";
  const isOff = status === "disabled";
  const descriptionRef = useRef<HTMLParagraphElement>(null);
  // Decides whether the tooltip has anything to show: a description that fits gets none.
  const isCut = useIsCut(descriptionRef, description, THREE_LINES_PX);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard presses the title's button, whose click arrives here
    <article
      data-task={id}
      onClick={({ currentTarget, target }) => {
        // A click in the open menu arrives here too, from outside.
        const isOwn = currentTarget.contains(target as Element);
        // A press on the switch or the menu button lies within card-tools and opens nothing. A
        // press on the title has no handler of its own and bubbles up to here, which is how the
        // keyboard opens a task.
        if (isOwn && !(target as Element).closest("[data-slot=card-tools]")) actions.open(id);
      }}
      className="flex h-39.5 cursor-pointer flex-col rounded-lg border border-border p-4 text-sm hover:border-gray-300"
    >
      <div className="flex h-5 items-center gap-2">
        <ClockIcon aria-hidden size={16} className={cn("shrink-0", isOff ? "text-gray-400" : "text-gray-600")} />
        <h2 className="min-w-0 flex-1">
          <button
            type="button"
            className={cn(
              "focus-ring max-w-full cursor-pointer rounded-sm font-semibold",
              isOff && "text-muted-foreground",
            )}
          >
            <TruncatedTextWithTooltip text={name} />
          </button>
        </h2>
        {cron && (
          <div data-slot="card-tools" className="flex shrink-0">
            <TaskSwitch task={task} actions={actions} />
          </div>
        )}
      </div>
      <Tooltip content={isCut && <span className="line-clamp-6">{description}</span>}>
        <p ref={descriptionRef} className="wrap-anywhere mt-2 line-clamp-3 text-muted-foreground leading-5">
          {description}
        </p>
      </Tooltip>
      <div
        data-slot="card-tools"
        className="-mr-1.5 -mb-1.5 mt-auto flex h-7 cursor-default items-center text-gray-600 text-xs"
      >
        <span className="min-w-0 flex-1 truncate">{describeCron(cron, t)}</span>
        <TaskMenu task={task} actions={actions} />
      </div>
    </article>
  );
});
