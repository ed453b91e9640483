/*
 * Holds what the grid and the timeline have in common: the current minute, the first month that
 * can be reached and the active month. The header's buttons move whichever view is mounted through
 * a shared handle, and the view reports the month it has come to, which becomes the title. Because
 * the active month lives here, it outlasts a switch between the views, and the new one begins
 * there.
 */
import { CalendarDotsIcon } from "@phosphor-icons/react/CalendarDots";
import { ListBulletsIcon } from "@phosphor-icons/react/ListBullets";
import { useMemo, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { monthOf, startOfDay } from "../../../ui-kit/date/calendarDays.ts";
import { MonthStepButton } from "../../../ui-kit/date/MonthStepButton.tsx";
import { useCurrentMinute } from "../../../ui-kit/date/useCurrentMinute.ts";
import type { ScheduleTimelineEntry } from "../model/occurrences.ts";
import { monthTitle } from "../model/scheduleDates.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";
import { useFirstMonth } from "../service/scheduleQueries.ts";
import { CalendarMonthGrid } from "./CalendarMonthGrid.tsx";
import type { CalendarViewHandle } from "./CalendarViewProps.ts";
import { ScheduleTimeline } from "./ScheduleTimeline.tsx";

export type CalendarMode = "grid" | "timeline";

interface ScheduleCalendarViewProps {
  tasks: readonly ScheduledTaskItem[];
  mode: CalendarMode;
  onModeChange(mode: CalendarMode): void;
  onChoose(entry: ScheduleTimelineEntry): void;
  /**
   * Reaches the grid alone; the timeline has no place to create a task.
   */
  onCreate(): void;
}

const DAYS_BACK = 90;

/** What has run in the last 90 days, and what will run. */
export function ScheduleCalendarView({ tasks, mode, onModeChange, onChoose, onCreate }: ScheduleCalendarViewProps) {
  const { t, language } = useTranslation("schedule");
  const now = useCurrentMinute();
  const view = useRef<CalendarViewHandle>(null);
  // Set from the view's reports and, in the timeline, by goTo as well. It is a first day of a
  // month, which the comparisons by time rely on.
  const [activeMonth, setActiveMonth] = useState(() => monthOf(now));
  // Fixed when the view is mounted, so that the question put to useFirstMonth doesn't change with
  // the minutes. Mounted on 31 March 2025, it is 31 December 2024.
  const [since] = useState(() => startOfDay(now, -DAYS_BACK));
  // One month earlier than the answer: a date in March 2025 gives 1 February. Until there is an
  // answer, the month before the current one is the first.
  const firstTime = monthOf(useFirstMonth(since).data ?? now, -1).getTime();
  // The same Date for as long as the time is equal. Both views build their rows from it, and a new
  // object at each render would rebuild them all.
  const firstMonth = useMemo(() => new Date(firstTime), [firstTime]);

  function noteMonth(month: Date): void {
    // Compared by time, since each report may bring a new Date for the same month, and setting
    // that would render everything again for nothing.
    if (month.getTime() !== activeMonth.getTime()) setActiveMonth(month);
  }

  function goTo(day: Date): void {
    // The grid ignores a day outside its months. It then reports nothing, and the title stays as
    // it was.
    view.current?.goTo(day);
    // The grid reports the month that it has come to. In the timeline its rows may still have to be read.
    if (mode === "timeline") setActiveMonth(monthOf(day));
  }

  // One ref serves both views, as just one of them is mounted at a time and fills it with its own
  // goTo.
  const shared = { ref: view, tasks, now, firstMonth, activeMonth, onMonthInView: noteMonth, onChoose };
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex items-center gap-1 px-6 py-3">
        <MonthStepButton
          step={-1}
          disabled={activeMonth <= firstMonth}
          onClick={() => goTo(monthOf(activeMonth, -1))}
        />
        <h2 aria-live="polite" className="min-w-36 text-center font-semibold text-sm">
          {monthTitle(activeMonth, language)}
        </h2>
        <MonthStepButton step={1} onClick={() => goTo(monthOf(activeMonth, 1))} />
        <span className="flex-1" />
        <Button variant="outline" size="sm" className="mr-2" onClick={() => goTo(now)}>
          {t("today")}
        </Button>
        <ModeSwitch mode={mode} onChange={onModeChange} />
      </div>
      {mode === "grid" ? <CalendarMonthGrid {...shared} onCreate={onCreate} /> : <ScheduleTimeline {...shared} />}
    </div>
  );
}

/**
 * The highlight is a separate element that slides behind the buttons. It moves by `translate-x-8`,
 * exactly the `w-8` of a button, so those widths must change together.
 */
function ModeSwitch({ mode, onChange }: { mode: CalendarMode; onChange(mode: CalendarMode): void }) {
  const { t } = useTranslation("schedule");
  // With `as const` the values keep their literal types, and onChange accepts them as a
  // CalendarMode.
  const choices = [
    { value: "grid", label: t("gridViewAriaLabel"), Icon: CalendarDotsIcon },
    { value: "timeline", label: t("timelineViewAriaLabel"), Icon: ListBulletsIcon },
  ] as const;
  return (
    <div className="relative flex rounded-md bg-gray-100 p-0.5">
      <span
        aria-hidden
        className={cn(
          "absolute h-6 w-8 rounded-sm bg-background shadow-xs transition-transform duration-180 motion-reduce:transition-none",
          mode === "timeline" && "translate-x-8",
        )}
      />
      {choices.map(({ value, label, Icon }) => (
        <button
          key={value}
          type="button"
          aria-label={label}
          title={label}
          aria-pressed={mode === value}
          onClick={() => onChange(value)}
          className="focus-ring relative flex h-6 w-8 items-center justify-center rounded-sm text-gray-600 aria-pressed:text-foreground"
        >
          <Icon aria-hidden size={16} />
        </button>
      ))}
    </div>
  );
}
