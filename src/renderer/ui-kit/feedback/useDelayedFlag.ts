import { useEffect, useState } from "react";

/** True once `active` has stayed true for `delayMs`; false again at once. Keeps short waits from flickering. */
export function useDelayedFlag(active: boolean, delayMs: number): boolean {
  const [elapsed, setElapsed] = useState(false);
  if (elapsed && !active) setElapsed(false);

  useEffect(() => {
    if (!active || delayMs <= 0) return;
    const timer = setTimeout(() => setElapsed(true), delayMs);
    return () => clearTimeout(timer);
  }, [active, delayMs]);

  return active && (delayMs <= 0 || elapsed);
}
