import { useEffect, useState } from "react";

const MINUTE_MS = 60_000;

/** A new date each minute, for what names times by their distance from now. */
export function useCurrentMinute(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    const timer = setTimeout(() => setNow(new Date()), MINUTE_MS - (Date.now() % MINUTE_MS));
    return () => clearTimeout(timer);
  });
  return now;
}
