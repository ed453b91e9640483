import { useSyncExternalStore } from "react";
import { startOfDay } from "./calendarDays.ts";

const MINUTE_MS = 60_000;

/** When today began. Its caller is drawn again on the next day, and after a journey to another time zone. */
export const useToday = (): number => useSyncExternalStore(eachMinute, () => startOfDay(new Date()).getTime());

function eachMinute(look: () => void): () => void {
  const timer = setInterval(look, MINUTE_MS);
  return () => clearInterval(timer);
}
