import { useState } from "react";
import { monthOf } from "./calendarDays.ts";

/**
 * The month that a calendar shows. It jumps to `followed` whenever that date moves to another month, unless it `isInView`
 * where the calendar stands: there the next click has to meet the day that the user sees.
 */
export function useViewMonth(
  followed: Date | null,
  isInView: (view: Date, day: Date) => boolean = () => false,
): [Date, (month: Date) => void] {
  const [view, setView] = useState(() => monthOf(followed ?? new Date()));
  const followedTime = followed && monthOf(followed).getTime();
  const [seenTime, setSeenTime] = useState(followedTime);
  if (!Object.is(followedTime, seenTime)) {
    setSeenTime(followedTime);
    if (followed && !isInView(view, followed)) setView(monthOf(followed));
  }
  return [view, setView];
}
