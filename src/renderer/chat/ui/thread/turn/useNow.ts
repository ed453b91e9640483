import { useEffect, useReducer } from "react";

/** The time. While `isTicking`, the caller, and nothing else, is drawn again each second. */
export function useNow(isTicking: boolean): number {
  const [, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!isTicking) return;
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [isTicking]);
  return Date.now();
}
