import { useSyncExternalStore } from "react";
import { startOfDay } from "./calendarDays.ts";

const MINUTE_MS = 60_000;

/** When today began. Its caller is drawn again on the next day, and after a journey to another time zone. */
export const useToday = (): number => useSyncExternalStore(eachMinute, () => startOfDay(new Date()).getTime());

const looks = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** One timer for all callers, which may be the rows of a long list. */
function eachMinute(look: () => void): () => void {
  if (looks.size === 0) timer = setInterval(() => looks.forEach((each) => void each()), MINUTE_MS);
  looks.add(look);
  return () => {
    looks.delete(look);
    if (looks.size === 0) clearInterval(timer);
  };
}
