import { useState } from "react";
import { monthOf } from "./calendarDays.ts";

/** The month that a calendar shows. It jumps to `followed` whenever that date moves to another month. */
export function useViewMonth(followed: Date | null): [Date, (month: Date) => void] {
  const [view, setView] = useState(() => monthOf(followed ?? new Date()));
  const followedTime = followed && monthOf(followed).getTime();
  const [seenTime, setSeenTime] = useState(followedTime);
  if (!Object.is(followedTime, seenTime)) {
    setSeenTime(followedTime);
    if (followed) setView(monthOf(followed));
  }
  return [view, setView];
}
