/*
 * Lists what ran and what is planned on one day, in a popover anchored to the button that asked
 * for it. The day's runs are queried, then joined with the tasks into entries, which are drawn as
 * chips. It is open for as long as it is mounted, so closing is left to the parent through
 * onClose.
 */
import { XIcon } from "@phosphor-icons/react/X";
import { useQuery } from "@tanstack/react-query";
import { useLanguage, useTranslation } from "../../../i18n/useTranslation.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Popover, PopoverContent, PopoverTitle } from "../../../ui-kit/overlays/Popover.tsx";
import { occurrencesBetween, type ScheduleTimelineEntry } from "../model/occurrences.ts";
import { fullDay } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { runsInSpanQuery } from "../service/scheduleQueries.ts";
import { endOfDay } from "./calendarMonths.ts";
import { OccurrenceChip } from "./OccurrenceChip.tsx";
import { RunsFailure } from "./RunsFailure.tsx";

export interface DayOccurrences {
  day: Date;
  /** It lies beside this. */
  button: HTMLElement;
}

interface DayOccurrencesPopoverProps extends DayOccurrences {
  tasks: readonly ScheduledTaskItem[];
  onChoose(entry: ScheduleTimelineEntry): void;
  /**
   * Must unmount the popover, which has no closed state of its own.
   */
  onClose(): void;
}

/** All that ran and will run on a day. */
export function DayOccurrencesPopover({ day, button, tasks, onChoose, onClose }: DayOccurrencesPopoverProps) {
  const language = useLanguage();
  const { t } = useTranslation("common");
  // The last millisecond of the day, so that midnight belongs to the next day alone.
  const end = endOfDay(day);
  // A day that has yet to begin can have no runs, so nothing is read for it. A disabled query
  // isn't loading either, and the planned times show at once.
  const { data, isError, isLoading, refetch } = useQuery({
    ...runsInSpanQuery({ from: day, to: end }),
    enabled: day.getTime() <= Date.now(),
  });
  // Empty while loading, so that planned times don't appear first and then shift as runs come in.
  // After a failure data is undefined, and what the tasks alone yield is listed below the error.
  const entries = isLoading ? [] : occurrencesBetween(tasks, data ?? [], day, end);

  function choose(entry: ScheduleTimelineEntry) {
    // Closes first, so that the popover is on its way out when the parent shows the chosen entry.
    onClose();
    onChoose(entry);
  }

  return (
    <Popover open onOpenChange={onClose}>
      <PopoverContent anchor={button} align="start" className="h-68 w-60 p-2">
        <div className="flex items-center justify-between pl-1">
          <PopoverTitle>{fullDay(day, language)}</PopoverTitle>
          <IconButton label={t("close")} onClick={onClose}>
            <XIcon size={14} />
          </IconButton>
        </div>
        <div className="flex min-h-0 flex-1 flex-col gap-1 overflow-y-auto">
          {isLoading && <LoadingState />}
          {isError && <RunsFailure onRetry={refetch} />}
          {entries.map((entry) => (
            <OccurrenceChip
              key={`${entry.taskId}:${entry.timestamp}`}
              entry={entry}
              onChoose={choose}
              className="shrink-0"
            />
          ))}
        </div>
      </PopoverContent>
    </Popover>
  );
}
