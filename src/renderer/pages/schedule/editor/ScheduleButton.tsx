import { describeCron, describeSchedule } from "@korvane/protocol";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { scheduleTexts } from "../scheduleTexts.ts";
import { SchedulePicker, type SchedulePickerProps } from "./SchedulePicker.tsx";
import { ToolbarButton } from "./ToolbarButton.tsx";

export function ScheduleButton({
  onOpenChange,
  ...props
}: SchedulePickerProps & { onOpenChange(open: boolean): void }) {
  const { cron, schedule } = props;
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const words = schedule ? describeSchedule(schedule, t) : describeCron(cron, t);
  return (
    <Popover onOpenChange={onOpenChange}>
      <PopoverTrigger render={<ToolbarButton aria-label={texts("scheduleOf", { schedule: words })} />}>
        <ClockIcon aria-hidden size={16} />
        <span className="truncate">{words}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" sideOffset={8} aria-label={t("plan")} className="w-auto min-w-70">
        <SchedulePicker {...props} />
      </PopoverContent>
    </Popover>
  );
}
