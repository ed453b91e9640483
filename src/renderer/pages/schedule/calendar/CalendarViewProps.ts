import type { ScheduleTimelineEntry } from "../model/occurrences.ts";
import type { ScheduledTaskItem } from "../service/ScheduledTask.ts";

/** What the grid and the timeline share. A month is the date of its first day. */
export interface CalendarViewProps {
  tasks: readonly ScheduledTaskItem[];
  /** Of the current minute. */
  now: Date;
  /** There is nothing before it. */
  firstMonth: Date;
  activeMonth: Date;
  onMonthInView(month: Date): void;
  onChoose(entry: ScheduleTimelineEntry): void;
}

export interface CalendarViewHandle {
  /** To a month, or to today. */
  goTo(day: Date): void;
}
