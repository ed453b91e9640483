import { type ScheduleType, type TaskSchedule, WEEKDAYS } from "@korvane/protocol";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { range } from "es-toolkit";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Dropdown } from "../../../ui-kit/overlays/Dropdown.tsx";
import { DayToggles } from "./DayToggles.tsx";
import { IntervalField } from "./IntervalField.tsx";
import { TimeOfDayPicker } from "./TimeOfDayPicker.tsx";

export interface SchedulePickerProps {
  cron: string | null;
  /** Null while the cron says more than a schedule can. */
  schedule: TaskSchedule | null;
  /** `unreadable` is what is still to be put right. */
  onChange(schedule: TaskSchedule, unreadable?: string): void;
  /** What was typed as the time of day or the interval, and can't be had. */
  unreadable: string | undefined;
  onUnreadable(text: string | undefined): void;
}

const TYPES = {
  daily: "scheduleTypeDaily",
  weekly: "scheduleTypeWeekly",
  monthly: "scheduleTypeMonthly",
  interval: "scheduleTypeInterval",
  manual: "scheduleTypeManual",
} as const satisfies Record<ScheduleType, string>;

const FIRST_CHOICES: TaskSchedule[] = [
  { type: "daily", time: "09:00" },
  { type: "weekly", weekDays: [1], time: "09:00" },
  { type: "monthly", monthDays: [1], time: "09:00" },
  { type: "interval", every: 2, unit: "hour" },
  { type: "manual" },
];

export function SchedulePicker({ cron, schedule, onChange, ...typing }: SchedulePickerProps) {
  const { t } = useTranslation("schedule");
  return (
    <div className="flex flex-col gap-3 text-sm">
      <Dropdown.Root modal={false}>
        <Dropdown.Trigger
          render={
            <Button variant="outline" fullWidth>
              <ClockIcon aria-hidden size={16} className="text-gray-600" />
              <span className="flex-1 text-left">{schedule ? t(TYPES[schedule.type]) : cron}</span>
              <CaretDownIcon aria-hidden size={12} weight="bold" className="text-gray-500" />
            </Button>
          }
        />
        <Dropdown.Popup placement="bottomLeft" className="w-(--anchor-width)">
          {FIRST_CHOICES.map((choice) => (
            <Dropdown.Item key={choice.type} onClick={() => onChange(choice)}>
              <span className="flex-1">{t(TYPES[choice.type])}</span>
              {choice.type === schedule?.type && (
                <CheckIcon aria-hidden size={14} weight="bold" className="text-primary" />
              )}
            </Dropdown.Item>
          ))}
        </Dropdown.Popup>
      </Dropdown.Root>
      {schedule && <ScheduleFields key={schedule.type} schedule={schedule} onChange={onChange} {...typing} />}
    </div>
  );
}

function ScheduleFields(props: Omit<SchedulePickerProps, "cron"> & { schedule: TaskSchedule }) {
  const { schedule, onChange, ...typing } = props;
  const { t } = useTranslation("schedule");
  if (schedule.type === "manual")
    return <p className="max-w-70 text-muted-foreground">{t("manualScheduleDescription")}</p>;
  if (schedule.type === "interval") {
    return <IntervalField every={schedule.every} onChange={(every) => onChange({ ...schedule, every })} {...typing} />;
  }
  return (
    <>
      {schedule.type === "weekly" && (
        <DayToggles
          days={WEEKDAYS.map(({ short, narrow }, value) => ({ value, label: t(narrow), name: t(short) }))}
          chosen={schedule.weekDays}
          onChange={(weekDays) => onChange({ ...schedule, weekDays }, typing.unreadable)}
        />
      )}
      {schedule.type === "monthly" && (
        <DayToggles
          days={range(1, 32).map((value) => ({ value, label: String(value) }))}
          chosen={schedule.monthDays}
          onChange={(monthDays) => onChange({ ...schedule, monthDays }, typing.unreadable)}
        />
      )}
      <TimeOfDayPicker value={schedule.time} onChange={(time) => onChange({ ...schedule, time })} {...typing} />
    </>
  );
}
