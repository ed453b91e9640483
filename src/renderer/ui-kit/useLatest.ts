import { type RefObject, useLayoutEffect, useRef } from "react";

/** The newest value for timers and listeners, which must not start anew whenever it changes. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
