import { XIcon } from "@phosphor-icons/react/X";
import { useLanguage, useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Popover, PopoverContent, PopoverTitle } from "../../../ui-kit/overlays/Popover.tsx";
import type { ScheduleTimelineEntry } from "../model/occurrences.ts";
import { fullDay } from "../model/scheduleDates.ts";
import { OccurrenceChip } from "./OccurrenceChip.tsx";

export interface DayOccurrences {
  day: Date;
  entries: ScheduleTimelineEntry[];
  /** It lies beside this. */
  button: HTMLElement;
}

interface DayOccurrencesPopoverProps extends DayOccurrences {
  onChoose(entry: ScheduleTimelineEntry): void;
  onClose(): void;
}

export function DayOccurrencesPopover({ day, entries, button, onChoose, onClose }: DayOccurrencesPopoverProps) {
  const language = useLanguage();
  const { t } = useTranslation("common");

  function choose(entry: ScheduleTimelineEntry) {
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
